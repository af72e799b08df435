/*
 * Registers how embedded queues are drawn, loading the drawing module on demand.
 */
import { embeddedQueues } from "#client/editor/outline/needs.ts";
import { provide } from "#libs/shared/service.ts";

export function provideEmbeddedQueues(): void {
  provide(embeddedQueues, { draw: async (place) => (await import("./queue_block.tsx")).drawQueue(place) });
}
