import { translate } from "#client/runtime/translate.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { ServerErrorCode } from "#client/storage/backend/server_error_code.ts";
import { askForPassword } from "#client/ui/popups/confirm_user.tsx";
import { DomainError } from "#libs/shared/domain_error.ts";

/** Before something that cannot be taken back. Answers the password; fails when it is wrong or not given. */
export async function checkPassword(): Promise<string> {
  const password = await askForPassword(translate("Please enter your password"));
  if (!password) throw new DomainError(401, ServerErrorCode.Unauthorized, "No password was given");
  await callServerApi("/auth/check_password", {
    method: "POST",
    data: { password },
    omitRequestBodyFromDebugLog: true,
  });
  return password;
}
