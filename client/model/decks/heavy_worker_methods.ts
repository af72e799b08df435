import { registerHeavyFunction } from "#client/storage/worker/heavy_functions.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import { callWorkerMethod } from "../zib/zib_object.ts";

/**
 * In a window, for the slot `heavyWorkerMethods`: the heavy worker runs the method on its own object of the Zib. They are
 * questions, and keep at most their answers.
 */
export const callMethodInHeavyWorker = registerHeavyFunction<[string, string, string, unknown[]], unknown>(
  "callZibMethod",
  { waitForWorkerWrites: true, writesCanBeRepeated: true },
);

/** In the heavy worker. */
export async function callZibMethod(owner: string, zibId: string, method: string, args: unknown[]): Promise<unknown> {
  const zib = await getZibCollection(owner).findOneAsync(zibId);
  return zib && callWorkerMethod(zib, method, args);
}
