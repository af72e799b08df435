import { translate } from "#client/runtime/translate.ts";

/** What is wrong with an address, once somebody has sent it. Whether it exists only a mail can tell. */
export const emailProblem = (typed: string): string | undefined =>
  /^[^\s@]+@[^\s@]+$/.test(typed.trim()) ? undefined : translate("An address looks like “name@example.com”.");
