import { type ClientLinkerOptions, SharedWorkerClientLinker } from "./shared_worker_client_linker.ts";

/** A window's side of its link to a worker of its own, where pages have no shared workers. The messages are the same. */
export class DedicatedWorkerClientLinker extends SharedWorkerClientLinker {
  protected override readonly refType = "DedicatedLinkerRef";
  protected override readonly linkerName = "DedicatedWorkerClientLinker";

  private readonly endWorker: () => void;

  constructor(workerName: string, startWorker: () => Worker, options?: ClientLinkerOptions) {
    let worker: Worker | undefined;
    const connect = () => {
      // Nobody else uses the last one, and it may hold locks.
      worker?.terminate();
      worker = startWorker();
      const { port1, port2 } = new MessageChannel();
      worker.postMessage("connect", [port2]);
      return { port: port1, addEventListener: worker.addEventListener.bind(worker) };
    };
    super(workerName, connect, options);
    this.endWorker = () => worker?.terminate();
  }

  override stop(): void {
    super.stop();
    this.endWorker();
  }
}
