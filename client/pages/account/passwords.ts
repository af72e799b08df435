import { translate } from "#client/runtime/translate.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { isUnauthorizedError } from "#client/storage/backend/failed_response.ts";
import { askForPassword, askForWord } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { failureText } from "./failure_text.ts";

/** Keyboards write "é" in two ways. */
export const preparePasswordForServer = (password: string): string => password.normalize("NFC");

export const SHORTEST_PASSWORD = 8;
export const hintForPassword = () => translate("At least {{count, number}} characters.", { count: SHORTEST_PASSWORD });

/** Before something that cannot be taken back. Answers it as the backend takes it, or nothing when it was not given. */
export async function checkPassword(): Promise<string | undefined> {
  const typed = await askForPassword(translate("Please enter your password"), { problemWith: problemWithPassword });
  return typed && preparePasswordForServer(typed);
}

async function problemWithPassword(typed: string): Promise<string | undefined> {
  if (!typed) return translate("Please enter your password");
  try {
    const data = { password: preparePasswordForServer(typed) };
    await callServerApi("/auth/check_password", { method: "POST", data, omitRequestBodyFromDebugLog: true });
    return undefined;
  } catch (error) {
    return isUnauthorizedError(error) ? translate("Invalid password.") : failureText(error);
  }
}

/** Typed twice: nobody sees what stands there, and one slip would lock them out. */
export async function askForNewPassword(): Promise<string | undefined> {
  const password = await askForPassword(translate("Please choose a new password"), {
    hint: hintForPassword(),
    acceptButtonLabel: translate("Continue"),
    problemWith: async (typed) => (typed.length < SHORTEST_PASSWORD ? translate("This is too short.") : undefined),
  });
  if (!password) return undefined;
  return askForPassword(translate("Please type the new password once more"), {
    acceptButtonLabel: translate("Save"),
    problemWith: async (typed) =>
      typed === password ? undefined : translate("This is not the password that you have chosen."),
  });
}

/** In place of a password, for who has none. Answers whether the word was typed. */
export async function confirmByWord(word: string, acceptButtonLabel: string): Promise<boolean> {
  const prompt = translate('Please type "{{word}}" to go on.', { word });
  const typed = await askForWord(prompt, { buttonKind: "danger", acceptButtonLabel });
  if (typed === undefined) return false;
  const isRight = typed.trim().toLowerCase() === word;
  if (!isRight) toast.error(translate('Canceled - "{{typed}}" doesn\'t match {{word}}', { typed, word }));
  return isRight;
}
