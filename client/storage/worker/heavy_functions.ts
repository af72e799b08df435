import { ownsLocalStore } from "../locks/storage_mode.ts";
import { waitUntilHandedOver } from "../locks/write_guarantee.ts";
import { askUntilAnswered, getHeavyWorker, type HeavyWorkerClient } from "./heavy_worker_client.ts";
import { waitUntilElected } from "./leader_election.ts";
import { heavyFunctionModules } from "./needs.ts";
import { waitForWorkerWrites } from "./wait_for_worker_writes.ts";

export interface HeavyFunctionOptions {
  startAfterElection?: boolean;
  /** The calling window gets the result only when what the function has written is stored, and shows there. */
  waitForWorkerWrites?: boolean;
  /** What it writes is computed from the rest. Nobody has to wait until it is stored: a full disk would keep every question. */
  writesCanBeRepeated?: boolean;
  /** Run it again when the worker ended before it answered. Else the call fails: nobody knows how far it came. */
  mayRepeat?: boolean;
  /** Does not wait for what windows have just written: they need it to write, or the worker cannot take it in. */
  atOnce?: boolean;
}

const optionsByName = new Map<string, HeavyFunctionOptions>();

/** Names a function that always runs in the heavy worker, and answers the way to call it from anywhere. */
export function registerHeavyFunction<A extends unknown[] = any[], R = any>(
  name: string,
  options: HeavyFunctionOptions = {},
): (...args: A) => Promise<R> {
  optionsByName.set(name, options);
  return (...args) => runHeavyWorkerFunction(name, args) as Promise<R>;
}

async function runHeavyWorkerFunction(name: string, args: unknown[]): Promise<unknown> {
  if (ownsLocalStore) return runHeavyFunctionHere(name, args);
  const options = optionsByName.get(name) ?? {};
  if (!options.atOnce) await waitUntilHandedOver();
  const run = (worker: HeavyWorkerClient) => worker.runHeavyWorkerFunctionAndWaitForWrites(name, args, options);
  const { result } = await (options.mayRepeat ? askUntilAnswered(run) : getHeavyWorker().then(run));
  if (options.waitForWorkerWrites) await waitForWorkerWrites();
  return result;
}

/** In the heavy worker. */
export async function runHeavyFunctionHere(name: string, args: unknown[]): Promise<unknown> {
  const modules = heavyFunctionModules();
  if (!Object.hasOwn(modules, name)) throw new Error(`Nobody provides the heavy function "${name}"`);
  if (optionsByName.get(name)?.startAfterElection) await waitUntilElected();
  const run = await modules[name]!();
  return run(...args);
}
