#include "foundation/net/ReceiveThread.h"

#include "foundation/BThread.h"

#include <utility>

namespace Tarv
{

class ReceiveThread::Worker : public BThread
{
public:
    Worker (const BString& name, std::shared_ptr<ReceiveThread> lifeOfThread, Body bodyOfThread) :
        BThread (name),
        life (std::move (lifeOfThread)),
        body (std::move (bodyOfThread))
    {
        setAutoDelete (true);
    }

    void run() override
    {
        life->id.store (std::this_thread::get_id());
        body (*life);
    }

private:
    const std::shared_ptr<ReceiveThread> life;
    const Body body;
};

std::shared_ptr<ReceiveThread> ReceiveThread::start (const BString& name, Body body)
{
    const auto life = std::make_shared<ReceiveThread>();
    auto* const worker = new Worker (name, life, std::move (body));
    if (worker->start())
        return life;
    delete worker;
    return nullptr;
}

} // namespace Tarv
