// Vitest calls it once before all tests. Many start the built SQLite server; after `npm test` it finds nothing to do.
export { build as setup } from "./prepare.mjs";
