import { Worker } from "node:worker_threads";

const CHECK_MS = 1000;

/**
 * Reports where in the code this process stands when it has not come to anything else for so many seconds. A thread beside
 * it watches, and stops it for a moment to look. Statements of the engine cannot be stopped: then it is who called them.
 */
export function reportStalls(report: (error: Error) => void, seconds = 5): void {
  const beats = new Int32Array(new SharedArrayBuffer(4));
  setInterval(() => Atomics.add(beats, 0, 1), CHECK_MS / 2).unref();
  const watcher = new Worker(`(${watch})()`, {
    eval: true,
    workerData: { beats, checks: (1000 * seconds) / CHECK_MS, pause: CHECK_MS },
  });
  watcher.on("message", (frames: string[]) => {
    const error = new Error(`The SQLite server did not respond for ${seconds} seconds`);
    error.stack = [String(error), ...frames].join("\n");
    report(error);
  });
  watcher.on("error", (error) => console.warn("Nobody watches for stalls:", error.message));
  watcher.unref();
}

/** Travels as text: it uses nothing of this file. */
function watch() {
  const { parentPort, workerData } = process.getBuiltinModule("node:worker_threads");
  const { Session } = process.getBuiltinModule("node:inspector");
  const { beats, checks, pause }: { beats: Int32Array; checks: number; pause: number } = workerData;
  let lastBeat = 0;
  let checksWithoutBeat = 0;

  // By counting, not by the clock: that goes on while the computer sleeps.
  setInterval(() => {
    const beat = Atomics.load(beats, 0);
    checksWithoutBeat = beat === lastBeat ? checksWithoutBeat + 1 : 0;
    lastBeat = beat;
    if (checksWithoutBeat === checks) look();
  }, pause);

  function look() {
    const session = new Session();
    session.connectToMainThread();
    const files = new Map<string, string>();
    session.on("Debugger.scriptParsed", ({ params }) => void files.set(params.scriptId, params.url));
    session.once("Debugger.paused", ({ params }) => {
      const frames = params.callFrames.map(({ functionName, location: { scriptId, lineNumber, columnNumber = 0 } }) => {
        const place = `${files.get(scriptId)}:${lineNumber + 1}:${columnNumber + 1}`;
        return `    at ${functionName || "<anonymous>"} (${place})`;
      });
      session.post("Debugger.resume", () => session.disconnect());
      parentPort!.postMessage(frames);
    });
    session.post("Debugger.enable", () => session.post("Debugger.pause"));
  }
}
