import { translate } from "#client/runtime/translate.ts";
import { personNamePattern } from "#client/settings/account/account_forms.ts";

/** What is wrong with a name that others will see. None is given by an empty one. */
export function nameProblem(typed: string): string | undefined {
  if (!typed.trim() || personNamePattern.test(typed.trim())) return undefined;
  return translate("A name has letters, and no signs such as “@” or “/”.");
}
