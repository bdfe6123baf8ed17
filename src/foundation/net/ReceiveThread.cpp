#include "foundation/net/ReceiveThread.h"

#include "foundation/BThread.h"

#include <utility>

namespace Tarv
{

std::shared_ptr<ReceiveThread> ReceiveThread::start (const BString& name, Body body)
{
    const auto life = std::make_shared<ReceiveThread>();
    const auto run = [life, work = std::move (body)]
    {
        life->id.store (std::this_thread::get_id());
        work (*life);
    };
    return runDetached (name, run) ? life : nullptr;
}

} // namespace Tarv
