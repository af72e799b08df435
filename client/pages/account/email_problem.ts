import { useState } from "react";
import { translate } from "#client/runtime/translate.ts";

/** What is wrong with an address that somebody types. Whether it exists only a mail can tell. */
export const problemWithEmail = (typed: string): string | undefined =>
  /^[^\s@]+@[^\s@]+$/.test(typed.trim()) ? undefined : translate("An address looks like “name@example.com”.");

/** The same for a field of a form. */
export function useEmailCheck(typed: string): { problem?: string; check(): boolean } {
  const problem = problemWithEmail(typed);
  // Not before the form is sent: an address that is being typed is always wrong.
  const [isSentOnce, setSentOnce] = useState(false);
  return {
    problem: isSentOnce ? problem : undefined,
    check() {
      setSentOnce(true);
      return !problem;
    },
  };
}
