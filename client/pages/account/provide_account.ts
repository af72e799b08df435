import { backendBaseUrl } from "#libs/shared/env.ts";

/** For windows, once at start-up. Without a backend there are no accounts. */
export function provideAccount(): void {
  if (backendBaseUrl) void import("./start_account.ts").then((account) => account.startAccount());
}
