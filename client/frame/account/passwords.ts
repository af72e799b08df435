import { translate } from "#client/runtime/translate.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { ServerErrorCode } from "#client/storage/backend/server_error_code.ts";
import { askForPassword, askForWord } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { DomainError } from "#libs/shared/domain_error.ts";

/** Keyboards write "é" in two ways. */
export const preparePasswordForServer = (password: string): string => password.normalize("NFC");

/** Before something that cannot be taken back. Answers it as the backend takes it; fails when it is wrong or not given. */
export async function checkPassword(): Promise<string> {
  const typed = await askForPassword(translate("Please enter your password"));
  if (!typed) throw new DomainError(401, ServerErrorCode.Unauthorized, "No password was given");
  const password = preparePasswordForServer(typed);
  await callServerApi("/auth/check_password", {
    method: "POST",
    data: { password },
    omitRequestBodyFromDebugLog: true,
  });
  return password;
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
