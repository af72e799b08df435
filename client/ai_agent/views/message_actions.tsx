import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { isMagicCopyPasteEnabled } from "#client/settings/ai_features.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CopyReferenceIcon, FlashcardsPlusIcon } from "#client/ui/icons/icons.ts";
import { toast } from "#client/ui/popups/toast.ts";

/** What can be done with an answer. It shows when somebody points at the answer, or comes there with the keyboard. */
export function MessageActions({ text }: { text: string }): ReactElement {
  const mayMakeCards = useReactive(isMagicCopyPasteEnabled, [], "agentMessageCards");
  const copy = async () => {
    await navigator.clipboard.writeText(text);
    toast.info(translate("Copied!"));
  };
  const makeCards = async () => {
    const { makeCardsOfText } = await import("../drafts/make_cards.ts");
    await makeCardsOfText(translate("Answer of the AI tutor"), text);
  };
  return (
    <div className="absolute -ms-1.5 flex opacity-0 transition-opacity focus-within:opacity-100 group-hover:opacity-100">
      <IconButton size="small" icon={CopyReferenceIcon} label={translate("Copy")} onClick={() => void copy()} />
      {mayMakeCards && (
        <IconButton
          size="small"
          icon={FlashcardsPlusIcon}
          label={translate("Make flashcards")}
          onClick={() => void makeCards()}
        />
      )}
    </div>
  );
}
