import { useState } from "react";
import { translate } from "#client/runtime/translate.ts";

/** What is wrong with an address that somebody types. Whether it exists only a mail can tell. */
export function useEmailCheck(typed: string): { problem?: string; check(): boolean } {
  const isFine = /^[^\s@]+@[^\s@]+$/.test(typed.trim());
  // Not before the form is sent: an address that is being typed is always wrong.
  const [isSentOnce, setSentOnce] = useState(false);
  return {
    problem: isSentOnce && !isFine ? translate("An address looks like “name@example.com”.") : undefined,
    check() {
      setSentOnce(true);
      return isFine;
    },
  };
}
