import { FastSession } from "#client/settings/fast_session.ts";

/** While the developer panel asks for it, the console tells how long the outline took for something. */
export function timed<T>(what: string, run: () => T): T {
  if (!FastSession.consoleTimeHierarchyTree.getNonReactive()) return run();
  const start = performance.now();
  const tell = () => console.log(`Outline, ${what}: ${(performance.now() - start).toFixed(1)} ms`);
  const result = run();
  if (result instanceof Promise) result.then(tell, tell);
  else tell();
  return result;
}
