#pragma once

// Old versions kept the routes in a section of their own. They join those of the time without a project,
// which come back when the master starts. Before that, while the router is empty.
void importLegacyRoutes();
