/*
 * Opens two popups for study decks: one picks a folder and saves or moves a deck, the other sends
 * a rating in stars. Each is put up with setPopupContent, closes itself through closePopup and
 * shows errors as toasts. They differ after a failure: the save dialog stays open for another
 * attempt, while the rating dialog closes either way.
 */
import { type ReactElement, useState } from "react";
import { askForNote } from "#client/editor/query_builder/note_question.tsx";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { FolderOneIcon, StarIcon } from "#client/ui/icons/icons.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { ensureCommunityV2StudyDeckSaved } from "./saved_decks.ts";
import { rateStudyDeck, type StudyDeck } from "./study_deck.ts";
import { nameOfStudyFolder, studyFolder } from "./study_folder.ts";

/** Saves a deck, or moves one that is saved. */
export function openSaveStudyDeckDialog(studyDeck: StudyDeck, currentFolder?: ZibObject, savedZib?: ZibObject): void {
  // `savedZib` only decides the wording. Saving and moving run the same code, which hands over the
  // deck and the folder.
  setPopupContent(<SaveStudyDeck studyDeck={studyDeck} currentFolder={currentFolder} isSaved={!!savedZib} />, {
    title: savedZib ? translate("Move saved deck") : translate("Save study deck"),
    size: "sm",
  });
}

interface SaveStudyDeckProps {
  studyDeck: StudyDeck;
  currentFolder?: ZibObject;
  isSaved: boolean;
}

function SaveStudyDeck({ currentFolder, isSaved, studyDeck }: SaveStudyDeckProps): ReactElement {
  // Starts from the deck's present folder. Undefined stands for the study folder, which is not
  // fetched until saving.
  const [folder, setFolder] = useState(currentFolder);
  const choose = async (anchor: DOMRect) => {
    const chosen = await askForNote(translate("Search for a folder"), anchor, {
      // Only folders are offered, as the choice becomes the destination of the deck.
      filterFn: ({ IS_FOLDER }) => IS_FOLDER,
    });
    // The answer is an id, which is looked up in the current knowledge base. If nothing was chosen
    // or found, the earlier folder stays.
    const found = chosen && (await getZibCollection(currentKnowledgeBaseId()).findOneAsync(chosen));
    if (found) setFolder(found);
  };
  const save = useAsyncAction(async () => {
    try {
      // studyFolder() is called only if no folder was chosen; until then the button shows just its
      // name.
      await ensureCommunityV2StudyDeckSaved({ studyDeck, destinationFolder: folder ?? (await studyFolder()) });
      // Reached only when saving went well, so a failure leaves the dialog and the chosen folder
      // in place.
      await closePopup();
    } catch (error) {
      toast.error(messageOf(error));
    }
  });
  return (
    <div className="flex flex-col gap-4">
      <p className="text-ui zq-clr-content-secondary">
        {isSaved
          ? translate("Choose where this saved study deck should live.")
          : translate("Track your progress and build mastery with spaced repetition.")}
      </p>
      <Button
        className="self-start"
        startEnhancer={FolderOneIcon}
        onClick={({ currentTarget }) => void choose(currentTarget.getBoundingClientRect())}
      >
        {folder?.getKeyAsString() || nameOfStudyFolder()}
      </Button>
      <Button kind="primary" className="self-end" isLoading={save.isLoading} onClick={() => void save.run()}>
        {isSaved ? translate("Move Study Deck") : translate("Save Study Deck")}
      </Button>
    </div>
  );
}

/** `onRated` gets the deck as it is then. */
export function openRatingDialog({ _id }: StudyDeck, onRated: (deck: StudyDeck) => void): void {
  const rate = async (stars: number) => {
    try {
      // The caller gets the answered deck before the thanks appear; if the rating fails, `onRated`
      // is not called.
      onRated(await rateStudyDeck(_id, stars));
      toast.success(translate("Rating saved, thanks!"));
    } catch (error) {
      toast.error(messageOf(error) || translate("Failed to save rating."));
    }
    // Outside the try, so the popup closes after a failure as well. Stars relies on this.
    await closePopup();
  };
  setPopupContent(<Stars onRate={rate} />, { title: translate("How many stars?"), size: "sm" });
}

/**
 * Each number is at once the rating sent, the key and the count in the label.
 */
const stars = [1, 2, 3, 4, 5];

function Stars({ onRate }: { onRate(stars: number): Promise<void> }): ReactElement {
  // 0 means that no star is pointed at. With 3, the stars 1, 2 and 3 are filled, since each
  // compares itself with this number; keyboard focus sets it too.
  const [pointed, setPointed] = useState(0);
  const [isSending, setSending] = useState(false);
  const rate = (count: number) => {
    // Blocks a second rating. It is never set back, because `onRate` ends by closing the popup.
    setSending(true);
    void onRate(count);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only forgets where the pointer was
    <div className={`flex justify-center gap-1 ${isSending ? "opacity-50" : ""}`} onMouseLeave={() => setPointed(0)}>
      {stars.map((star) => (
        <button
          key={star}
          type="button"
          disabled={isSending}
          aria-label={star === 1 ? translate("1 star") : translate("{{count, number}} stars", { count: star })}
          className={`rounded-sm p-1 ${star <= pointed ? "text-(--warning) [&_svg]:fill-current" : "zq-clr-content-tertiary"}`}
          onMouseEnter={() => setPointed(star)}
          onFocus={() => setPointed(star)}
          onClick={() => rate(star)}
        >
          <StarIcon size={28} />
        </button>
      ))}
    </div>
  );
}
