import { service } from "#libs/shared/service.ts";

export type HeavyFunction = (...args: any[]) => unknown;

/** The code of the named functions, where they run: in the heavy worker. Each is loaded when it is first called. */
export const heavyFunctionModules = service<Record<string, () => Promise<HeavyFunction>>>("heavyFunctionModules", {});
