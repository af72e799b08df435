/*
 * Shows a shared learning outline in a popup as readable text, with a button that saves it to the
 * notes. Loading starts when the popup is rendered and ends in either a text or a failure message;
 * until then a spinner is shown. Saving goes through the shared item's id and loads the outline
 * again, so it does not depend on the text on display.
 */
import type { ReactElement } from "react";
import { buildLearnPdfFilteredOutlineFromSections } from "#client/learning/plan/state/plan_sections.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useAsync, useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { ReplyView } from "#client/ui/markdown/reply_view.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { classSharing, type SharedItem } from "../needs.ts";
import { saveSharedItemToNotes } from "./saved_items.ts";
import { asNewSection, getSharedLearningOutline } from "./shared_outline.ts";

/** The plan of a classmate's file, to be read before it goes to the notes. */
export function openOutlinePreview(item: SharedItem & { title: string }, course: ZibObject): void {
  setPopupContent(<OutlinePreview item={item} course={course} />, { title: item.title, size: "lg" });
}

function OutlinePreview({ course, item }: { item: SharedItem; course: ZibObject }): ReactElement {
  const read = useAsync(async () => {
    try {
      const { sections } = await getSharedLearningOutline(item.id);
      // Comes after the outline has arrived, so a failed load is not counted as viewed. Saving
      // reports `saved: true` by itself.
      classSharing().noteStudy(item, { viewed: true, saved: false, interacted: false });
      return { text: buildLearnPdfFilteredOutlineFromSections(sections.map(asNewSection)) };
    } catch (error) {
      console.warn("What a classmate has shared could not be loaded", error);
      // Returned rather than thrown, so that the popup shows a message in place of the text and
      // offers no button.
      return { failure: translate("Failed to load this shared article.") };
    }
  }, [item]);
  const save = useAsyncAction(async () => {
    try {
      await saveSharedItemToNotes(item, course);
      // Only after the save: if that fails, the popup stays open under the toast and the button
      // can be pressed again.
      await closePopup();
    } catch (error) {
      toast.error(messageOf(error));
    }
  });
  if (!read) return <CenteredSpinner />;
  if (read.failure) return <p className="text-ui">{read.failure}</p>;
  return (
    <div className="flex min-h-0 flex-col gap-4">
      <ReplyView className="max-h-[60vh] select-text overflow-y-auto">{read.text ?? ""}</ReplyView>
      <Button kind="primary" className="self-end" isLoading={save.isLoading} onClick={() => void save.run()}>
        {translate("Save to my notes")}
      </Button>
    </div>
  );
}
