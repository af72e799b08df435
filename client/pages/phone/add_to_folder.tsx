/*
 * Asks in a popup which folder something belongs to: an upload, a recording or a group of files.
 * Each opener turns its case into the same set of props, and one function mounts the question from
 * them. The choice and the end travel apart: a chosen folder goes to onChoose, while onEnd is
 * handed to the popup as its close handler. That is why skipping needs no more than closing.
 */
import type { ReactElement } from "react";
import { learningPlace } from "#client/learning/needs.ts";
import { createDocument } from "#client/model/documents/new_documents.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { keptDraft } from "#client/ui/hooks/use_kept_draft.ts";
import { FolderAddIcon } from "#client/ui/icons/icons.ts";
import type { FolderQuestion } from "#client/ui/needs.ts";
import { askForWord } from "#client/ui/popups/confirm_user.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { openDocument } from "#client/window/documents/open_document.ts";
import { learning } from "#client/window/needs.ts";
import { FolderSearch } from "./folder_search.tsx";

/** After an upload: where it belongs. However the question ends, the upload is then on screen. */
export function openAddToFolderPopup(upload: ZibObject): void {
  // Read once at the end of the question, outside of reactive tracking, to decide between the
  // place for learning and the plain document.
  const finish = () => {
    if (Tracker.nonreactive(() => learning().canTeachThis())) void learningPlace().open(upload._id);
    else openDocument(upload);
  };
  // An upload cannot go into itself, and its present folder would be no move. For upload "u" in
  // folder "p" the ids are ["u", "p"], and at the top level just ["u"].
  ask({
    ...{ excludedIds: [upload._id, ...(upload.parent ? [upload.parent] : [])] },
    ...{ createHint: translate("Your uploaded file will be added to this folder."), canSkip: true, onEnd: finish },
    onChoose: (folder) => upload.setParentMove(folder),
  });
}

/** What asked comes back, whether a folder was chosen or not. */
function askAhead({ initialFolder, onSelectFolder, onBack }: FolderQuestion, createHint: string): void {
  // Stays undefined without a first folder, so nothing is then left out of the search.
  const excludedIds = initialFolder && [initialFolder._id];
  ask({ excludedIds, createHint, onChoose: onSelectFolder, onEnd: onBack });
}

export const openAddRecordingToFolderPopup = (question: FolderQuestion): void =>
  askAhead(question, translate("Your recording will be saved to this folder."));

export const openFolderOfFilesPopup = (question: FolderQuestion): void =>
  askAhead(question, translate("Your files will be added to this folder."));

interface FolderChoiceProps {
  excludedIds?: readonly string[];
  createHint: string;
  canSkip?: boolean;
  /**
   * May return a promise, which is awaited before the popup closes.
   */
  onChoose(folder: ZibObject | undefined): unknown;
  onEnd(): void;
}

function ask(question: FolderChoiceProps): void {
  setPopupContent(<FolderChoice {...question} />, {
    title: translate("Add to folder"),
    onClose: question.onEnd,
    allowClickOutsideToCancel: false,
  });
}

/**
 * onEnd is not taken from the props here, as the popup already has it as onClose.
 */
function FolderChoice({ excludedIds, createHint, canSkip, onChoose }: FolderChoiceProps): ReactElement {
  const choose = async (folder: ZibObject | undefined) => {
    // The order matters: the move is finished before the popup closes, so what follows the
    // question finds the upload in its new folder.
    await onChoose(folder);
    await closePopup(false);
  };
  const create = async () => {
    const name = await askForWord(translate("New folder"), {
      hint: createHint,
      acceptButtonLabel: translate("Create"),
      draft: keptDraft("draft", "folderOfUpload"),
    });
    // A dismissed or blank name creates nothing and leaves the question open. " Biology " becomes
    // "Biology".
    if (name?.trim()) {
      // A new folder takes the same way as one that was found, so it is chosen at once.
      await choose(await createDocument(undefined, { isFolder: true, fields: { [ZibFieldKeys.KEY]: [name.trim()] } }));
    }
  };
  return (
    <div className="flex flex-col gap-2">
      <FolderSearch excludedIds={excludedIds} onChoose={choose} />
      <div className="flex justify-between">
        <Button kind="quiet" startEnhancer={FolderAddIcon} onClick={create}>
          {translate("New folder")}
        </Button>
        {canSkip && (
          <Button kind="quiet" onClick={() => void closePopup(false)}>
            {translate("Skip")}
          </Button>
        )}
      </div>
    </div>
  );
}
