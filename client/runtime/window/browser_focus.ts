import { EventHub } from "../signals/event_hub.ts";
import { WaitableFlag } from "../waiting/waitable_flag.ts";

/** Whether the user is in this window. Coming back to it may be hours later, after the computer has slept. */
export const browserFocusEvents = {
  flag: new WaitableFlag("use-browserInFocusFlag"),
  gained: new EventHub("browserFocusGained"),
  lost: new EventHub("browserFocusLost"),
};

/** True while the person may see this window, although another one may have the keyboard. */
export const inFocusOrVisible = new WaitableFlag("inFocusOrVisible");

/** Once for each page. */
export function startBrowserFocusEvents(): void {
  const { flag, gained, lost } = browserFocusEvents;
  const set = (hasFocus: boolean) => {
    flag.set(hasFocus);
    followVisibility();
    (hasFocus ? gained : lost).dispatchEvent();
  };
  const followVisibility = () => inFocusOrVisible.set(document.hasFocus() || document.visibilityState === "visible");
  document.addEventListener("visibilitychange", followVisibility);
  addEventListener("focus", () => set(true));
  addEventListener("blur", () => set(false));
  set(document.hasFocus());
}
