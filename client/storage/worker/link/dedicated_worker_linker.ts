import { SharedWorkerLinker, type SharedWorkerScope } from "./shared_worker_linker.ts";

/** The side of a worker that belongs to one window. Its first message brings the port, as a connection does to a shared worker. */
export class DedicatedWorkerLinker extends SharedWorkerLinker {
  constructor(workerName: string) {
    const scope: SharedWorkerScope = {
      onconnect: null,
      addEventListener: globalThis.addEventListener.bind(globalThis),
      close: () => globalThis.close(),
    };
    super(workerName, {}, scope);
    globalThis.addEventListener("message", (event) => scope.onconnect?.(event));
  }
}
