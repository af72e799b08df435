import { ReactiveMap } from "#client/runtime/reactive_map.ts";

/** Recordings, by their ids, of which a server writes down the words now. */
export const wordsInWork = new ReactiveMap<string, true>();
