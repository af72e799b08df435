/** What the heavy worker can have done by a window, by route and name. */
const functionsByRoute = new Map<string, Record<string, (...args: any[]) => unknown>>();

export function registerWindowFunctions(
  routeKey: string,
  functions: Record<string, (...args: any[]) => unknown>,
): void {
  functionsByRoute.set(routeKey, { ...functionsByRoute.get(routeKey), ...functions });
}

export function runTabFunction(routeKey: string, name: string, args: unknown[]): unknown {
  const functions = functionsByRoute.get(routeKey);
  if (!functions || !Object.hasOwn(functions, name)) throw new Error(`No window function ${routeKey}.${name}`);
  return functions[name]!(...args);
}
