import { translate } from "#client/runtime/translate.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { localStorageIfAny } from "#libs/shared/local_storage.ts";
import { RANDOM_ACCOUNT_RECORDER_USER_ID } from "./generated_account_keys.ts";

/** Any web page can open such a link: nothing is recorded unless the person wants it. Asked once. */
export async function offerRecording(): Promise<void> {
  localStorageIfAny()?.removeItem(RANDOM_ACCOUNT_RECORDER_USER_ID);
  const isWanted = await confirmUser(translate("Do you want to record your screen while you try Kessaro?"), {
    hint: translate("The recording shows us where people get stuck."),
    acceptButtonLabel: translate("Record my screen…"),
    cancelButtonLabel: translate("No, thanks"),
  });
  if (isWanted) (await import("#client/support/recording/reward_screen.tsx")).openRewardScreen();
}
