import { translate } from "#client/runtime/translate.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { ServerErrorCode } from "#client/storage/backend/server_error_code.ts";
import { askForPassword } from "#client/ui/popups/confirm_user.tsx";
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
