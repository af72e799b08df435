import { build } from "./prepare.mjs";

/** Vitest calls it once. Many tests start the built database server; after `npm test` it finds nothing to do. */
export default function buildBeforeTests() {
  build();
}
