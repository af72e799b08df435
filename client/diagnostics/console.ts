import { Env } from "#libs/shared/env.ts";
import { getCallerStackFrames, hasParsableStackFrame, type StackFrame } from "#libs/shared/stack_frames.ts";

type ConsoleErrorListener = (error: unknown, optionalParams: unknown[], reporterFrames?: StackFrame[]) => void;

const methods = ["log", "info", "debug", "error", "warn", "trace"] as const;
const originals = Object.fromEntries(methods.map((method) => [method, console[method]]));
const listeners = new Set<ConsoleErrorListener>();
/** Console errors from before the first listener. */
const pendingErrors: Parameters<ConsoleErrorListener>[] = [];
const MAX_PENDING_ERRORS = 1000;

/** Reaches the console in every build. */
export const originalConsoleWarn: typeof console.warn = console.warn.bind(console);

/** Called once by each page and worker when it starts: silences the console of finished builds and hears its errors. */
export function setUpConsole(): void {
  if (!Env.deploy.isDevelopment && !Env.app.isAutomatedRun) silenceConsole();
  if (!Env.isWorker) (globalThis as { enableLog?: () => void }).enableLog = () => Object.assign(console, originals);
  listenToConsoleErrors();
}

/** Hands over what came before, to the first listener. Answers a function that ends it. */
export function addConsoleErrorListener(listener: ConsoleErrorListener): () => void {
  listeners.add(listener);
  for (const error of pendingErrors.splice(0)) listener(...error);
  return () => listeners.delete(listener);
}

function silenceConsole(): void {
  console.warn("Warning: Suppressing all logs.");
  for (const method of methods) console[method] = () => {};
}

function listenToConsoleErrors(): void {
  const printError = console.error;
  console.error = (...args: unknown[]) => {
    const [first, ...rest] = args;
    const reported: Parameters<ConsoleErrorListener> = [first, rest, framesOfReporter(args)];
    if (listeners.size === 0 && pendingErrors.length < MAX_PENDING_ERRORS) pendingErrors.push(reported);
    for (const listener of listeners) listener(...reported);
    printError(...args);
  };
}

/** Errors that reach a worker from elsewhere may have no readable stack: then it counts who printed them. */
function framesOfReporter(args: unknown[]): StackFrame[] | undefined {
  if (!Env.isWorker) return undefined;
  const error = args.find((arg) => arg instanceof Error);
  return error && !hasParsableStackFrame(error.stack) ? getCallerStackFrames() : undefined;
}
