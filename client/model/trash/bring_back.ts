import { registerHeavyFunction } from "#client/storage/worker/heavy_functions.ts";

/** Takes back a removal that is no step of this window: the Zib is there again with its cards, and all that went with it. */
export const bringBackZib = registerHeavyFunction<[zibId: string, owner: string], void>("bringBackZib", {
  mayRepeat: true,
  waitForWorkerWrites: true,
});
