import { translate } from "#client/runtime/translate.ts";
import { listenToHost, sendToHost } from "#client/runtime/window/desktop_host.ts";
import { toast } from "#client/ui/popups/toast.ts";

/** What the main process has written down, for support: it also knows of what happened while there was no window. */
export function copyLogToDownloads(): Promise<void> {
  return new Promise((resolve) => {
    const finish = () => {
      for (const stop of listeners) stop();
      resolve();
    };
    const listeners = [
      listenToHost("ipcListenOnDebugLogsCopied", (place) => {
        finish();
        toast.success(translate("The log is here now: {{place}}", { place }), {
          action: { label: translate("Show"), run: () => sendToHost("revealItemInFolder", place) },
        });
      }),
      listenToHost("ipcListenOnDebugLogsCopyFailed", (reason) => {
        finish();
        toast.error(translate("The log could not be copied: {{reason}}", { reason }));
      }),
    ];
    sendToHost("requestDebugLogCopy");
  });
}
