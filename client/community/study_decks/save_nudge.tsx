import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { CloseIcon } from "#client/ui/icons/icons.ts";

interface SaveNudgeProps {
  /** A strip over the whole page, a small one below a text, or a note beside what would be kept. */
  form: "banner" | "note" | "pill";
  onSave(): void;
  onDismiss(): void;
}

/** Says what somebody would have of saving the deck. Dismissed once, it is gone in all its forms. */
export function SaveNudge({ form, onDismiss, onSave }: SaveNudgeProps): ReactElement {
  const close = <IconButton icon={CloseIcon} size="small" label={translate("Close")} onClick={onDismiss} />;
  const save = (
    <Button size="small" onClick={onSave}>
      {translate("Save Study Deck")}
    </Button>
  );
  switch (form) {
    case "banner":
      return (
        <div className="flex items-center justify-center gap-3 zq-clr-background-accent px-4 py-1.5 text-ui">
          {translate("Save this deck to track your progress and practice with spaced repetition.")}
          {save}
          {close}
        </div>
      );
    case "pill":
      return (
        <div className="mt-6 flex w-fit max-w-full items-center gap-1 rounded-full zq-clr-background-accent py-1 ps-4 pe-2 text-ui">
          <button type="button" className="text-start" onClick={onSave}>
            ✦ {translate("Save this deck to unlock spaced repetition & progress tracking")}
          </button>
          {close}
        </div>
      );
    case "note":
      return (
        <div className="mt-6 flex w-fit max-w-full items-start gap-3 rounded-md border px-4 py-3 text-ui">
          <div className="max-w-80">
            <p className="font-semibold">{translate("Track your progress")}</p>
            <p className="mt-0.5 mb-2 zq-clr-content-secondary">
              {translate("Save this deck to practice with spaced repetition and see how much you remember over time.")}
            </p>
            {save}
          </div>
          {close}
        </div>
      );
  }
}
