/*
 * Sets up the heavy worker: it registers the function table and the other services first, and
 * starts the worker after that, so that they are in place by then. The steps run synchronously; an
 * `await` between them would move the start out of the first task.
 */
import { askWindowsForSchedulers } from "#client/cards/scheduling/schedulers_of_windows.ts";
import { debugReport } from "#client/diagnostics/needs.ts";
import { withUnheardLearning } from "#client/model/payloads/learned_elsewhere.ts";
import { learnedHere } from "#client/model/payloads/needs.ts";
import { sendToastsToWindow } from "#client/model/window_toasts.ts";
import { provideSharedServices } from "#client/start/shared_services.ts";
import { heavyFunctionModules } from "#client/storage/worker/needs.ts";
import { startHeavyWorker } from "#client/storage/worker/start_heavy_worker.ts";
import { provide } from "#libs/shared/service.ts";
import { functionModules } from "./function_modules.ts";

provide(heavyFunctionModules, functionModules);
provideSharedServices();
provide(learnedHere, { missingIn: withUnheardLearning });
provide(debugReport, {
  // Unlike the loaders in the function table, this calls the report function and gives its result.
  text: async () => (await import("#client/storage/worker/worker_report.ts")).heavyWorkerReport(),
});
sendToastsToWindow();
askWindowsForSchedulers();
// Windows are connecting already: this has to happen in the first task.
startHeavyWorker();
// The first edit of a window asks for it.
void import("#client/model/moves/crossed_moves.ts");
