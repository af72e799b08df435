import { translate } from "#client/runtime/translate.ts";
import { personNamePattern } from "#client/settings/account/account_forms.ts";

/** As it is sent. Phones write an apostrophe that no name may have. */
export const nameFrom = (typed: string): string => typed.trim().replaceAll("’", "'");

/** What is wrong with a name that others will see. None is given by an empty one. */
export function nameProblem(typed: string): string | undefined {
  const name = nameFrom(typed);
  if (!name || personNamePattern.test(name)) return undefined;
  return translate("A name has letters, and no signs such as “@” or “/”.");
}
