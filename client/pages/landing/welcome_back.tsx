/*
 * Opens a small popup that greets the user, with a button that closes it and, if the caller wants
 * it, another that leads to the tutorials about flashcards.
 */
import { setOpenTutorialCategory } from "#client/onboarding/tutorials/topics.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { router } from "#client/window/routes/page_router.ts";

/** For who comes back after a long time. Whoever has made few cards finds here how that was done. */
export function showWelcomeBack(teachesAgain: boolean): void {
  // The order counts: the popup is gone before the page changes, and the category is set before
  // the router goes to the tutorials, so it is already chosen when they open.
  const learn = async () => {
    await closePopup();
    setOpenTutorialCategory("flashcards");
    router.go("Tutorials");
  };
  setPopupContent(
    <div className="flex flex-col gap-4 text-ui">
      <p>{translate("Your notes are as you have left them.")}</p>
      <div className="flex justify-end gap-2">
        {teachesAgain && <Button onClick={() => void learn()}>{translate("How flashcards work")}</Button>}
        <Button kind="primary" onClick={() => void closePopup()}>
          {translate("Go on")}
        </Button>
      </div>
    </div>,
    { title: translate("Welcome back!"), size: "sm" },
  );
}
