/*
 * Offers a button that turns on typed answers for a document whose title suggests that spelling
 * matters. Whether it shows is worked out reactively from the title, a setting, a usage count and
 * the document's powerups. Pressing it adds the powerup, which makes the last of these conditions
 * fail, so the button takes itself away without any state of its own.
 */
import type { ReactElement } from "react";
import { dependOnFields } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { getTaskCount, recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { KeyboardV2Icon } from "#client/ui/icons/icons.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";

/** Documents about these ask for words that one has to be able to spell. */
const TYPE_IN_ANSWER_TITLE_KEYWORDS = [
  "vocab",
  "spelling",
  "conjugation",
  "irregular verbs",
  "vokabel",
  "kanji",
  "hanzi",
];
/** Somebody new has enough to take in. */
const DOCUMENTS_BEFORE_OFFER = 2;

export function EnableTypeInAnswerButton({ document }: { document: ZibObject }): ReactElement | null {
  const isOffered = useReactive(() => suitsTypedAnswers(document), [document], "EnableTypeInAnswerButton");
  if (!isOffered) return null;
  const enable = async () => {
    // The use is recorded only after the write has gone through; if waiting for it throws, nothing
    // is counted.
    await writeGuarantee("enableTypeInAnswer", () => document.addPowerupByCode(BuiltInPowerupCode.TypeInAnswer));
    await recordUsage(Trackables.addTypeInAnswerPowerup);
  };
  return (
    <Tooltip
      maxWidth={250}
      label={
        <>
          {backendBaseUrl && (
            <img
              src={`${backendBaseUrl}/assets/slash-menu/type-in-answer.png`}
              alt=""
              className="mb-1 w-full rounded-sm"
              // Not every server has it.
              onError={({ currentTarget }) => (currentTarget.hidden = true)}
            />
          )}
          {translate(
            "When practicing with the flashcards from this document, compare your typed answer to the answer on the back of the card.",
          )}
        </>
      }
    >
      <Button size="small" startEnhancer={KeyboardV2Icon} className="self-start" onClick={enable}>
        {translate("Enable Type-in-Answer?")}
      </Button>
    </Tooltip>
  );
}

function suitsTypedAnswers(document: ZibObject): boolean {
  // Ties the reactive check to the title, so that the offer can come and go while the document is
  // being renamed.
  dependOnFields(document, ZibFieldKeys.KEY);
  // The keywords are in lower case, so the title has to be as well. They match anywhere in it:
  // "Vocabulary, week 3" contains "vocab", and "Vokabeln" contains "vokabel".
  const title = document.getKeyAsString().toLowerCase();
  // All four have to hold. The title is asked first, so for most names the rest is not even looked
  // at; a count of exactly 2 is already enough.
  return (
    TYPE_IN_ANSWER_TITLE_KEYWORDS.some((keyword) => title.includes(keyword)) &&
    editingSettings.enableFlashcardFeatures.get() &&
    getTaskCount(Trackables.createDocumentFromButton) >= DOCUMENTS_BEFORE_OFFER &&
    !document.hasPowerup(BuiltInPowerupCode.TypeInAnswer)
  );
}
