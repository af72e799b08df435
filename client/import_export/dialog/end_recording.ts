import { translate } from "#client/runtime/translate.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { runningRecording } from "../needs.ts";

/** Asked before the first note is written: behind it the windows load anew in any case. */
export async function mayEndRecording(): Promise<boolean> {
  if (!(await runningRecording().isThere())) return true;
  return confirmUser(translate("A recording is running. This import loads all windows anew, which ends it."), {
    acceptButtonLabel: translate("Import"),
    buttonKind: "danger",
  });
}
