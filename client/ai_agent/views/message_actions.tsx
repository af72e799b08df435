/*
 * Draws the row of buttons below an answer, for copying it and, where the setting allows, for
 * making flashcards of it. Both presses first put the raw message text through `readableText` and
 * work with what comes back. A copy also carries HTML, which is taken from the page and not from
 * the message: `htmlOf` clones what is drawn right before the buttons and strips it for use
 * elsewhere. So the place of this component in its parent matters as much as its props.
 */
import { type ReactElement, useRef } from "react";
import { translate } from "#client/runtime/translate.ts";
import { isMagicCopyPasteEnabled } from "#client/settings/ai_features.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CopyReferenceIcon, FlashcardsPlusIcon } from "#client/ui/icons/icons.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { AgentConversation } from "../controller/agent_conversation.ts";
import { readableText } from "../controller/readable_text.ts";

interface MessageActionsProps {
  conversation: AgentConversation;
  text: string;
}

/** What can be done with an answer. It shows when somebody points at the answer, or comes there with the keyboard. */
export function MessageActions({ conversation, text }: MessageActionsProps): ReactElement {
  const element = useRef<HTMLDivElement>(null);
  const mayMakeCards = useReactive(isMagicCopyPasteEnabled, [], "agentMessageCards");
  const copy = async () => {
    const plain = await readableText(conversation, text);
    // The drawn answer has to be the element directly before this one. Anything put between the
    // two would be copied in its place.
    const types = { "text/plain": plain, "text/html": htmlOf(element.current!.previousElementSibling!) };
    // Not every system takes both.
    await navigator.clipboard.write([new ClipboardItem(types)]).catch(() => navigator.clipboard.writeText(plain));
    toast.info(translate("Copied!"));
  };
  const makeCards = async () => {
    const words = await readableText(conversation, text);
    // An answer without words ends here, before a use is recorded and before the card module is
    // loaded.
    if (words === "") return void toast.error(translate("Could not find text to generate flashcards from."));
    void recordUsage("GenerateAIFlashcardsFromChat");
    try {
      // The import stands inside the `try`, so a module that fails to load gives the same toast as
      // cards that fail.
      const { makeCardsOfText } = await import("../drafts/make_cards.ts");
      await makeCardsOfText(translate("Answer of the AI tutor"), words);
    } catch (error) {
      console.warn("No cards could be made of an answer", error);
      toast.error(translate("Failed to open flashcard generation dialog."));
    }
  };
  return (
    <div
      ref={element}
      className="absolute -ms-1.5 flex opacity-0 transition-opacity focus-within:opacity-100 group-hover:opacity-100"
    >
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

/** As it is drawn, without the numbers of sources and without what only the page knows. */
function htmlOf(drawn: Element): string {
  // A deep clone, because the steps below remove and replace elements that the reader still sees
  // on the page.
  const copy = drawn.cloneNode(true) as Element;
  for (const citation of copy.querySelectorAll("[data-citation]")) citation.remove();
  // Picture buttons become plain links with the address as their text. This has to come before the
  // attributes are stripped, as `data-picture-url` goes with them.
  for (const button of copy.querySelectorAll<HTMLElement>("[data-picture-url]")) {
    const { pictureUrl: href = "" } = button.dataset;
    button.replaceWith(Object.assign(document.createElement("a"), { href, textContent: href }));
  }
  for (const element of copy.querySelectorAll("*")) {
    // `attributes` is a live list. Without the copy into an array, each removal would shift the
    // rest and some names would be skipped.
    for (const { name } of [...element.attributes])
      if (!["href", "src", "alt"].includes(name)) element.removeAttribute(name);
  }
  return copy.innerHTML;
}
