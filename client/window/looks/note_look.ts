/*
 * Looks up a note by its id, and chooses the icon that stands for it. The choice goes from the
 * particular to the general: first a picture or emoji stored with the note, then the folder icon,
 * then one for the kind of content, and last that of a plain text document. A note that hasn't
 * been read yet gets an icon by the same path.
 */
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { openedFolderPicture } from "#client/records/document_pictures.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  CalendarAltIcon,
  DrawingPenIcon,
  DrawingShapesIcon,
  FileIcon,
  FolderOneIcon,
  RecordLectureIcon,
  TextDocumentIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { isEmojiAssetOfKind } from "#client/ui/illustrations/emoji_assets.ts";
import { emojiIcon } from "./emoji_icon.tsx";

/** Reactive. Nothing until the note has been read. */
export function findZib(zibId: string): ZibObject | undefined {
  return getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(zibId);
}

export function useZib(zibId: string): ZibObject | undefined {
  return useReactive(() => findZib(zibId), [zibId], "useZib");
}

export function iconOf(zib: ZibObject | undefined, isFolder = zib?.isFolder(), isOpen = false): Icon {
  const { AudioRecording, Document, HandwrittenDocument } = BuiltInPowerupCode;
  const stored = zib?.getPowerupProperty(Document, PowerupSlotCodes.Document.BulletIcon);
  // It is there again when the note becomes a folder once more.
  const isOfFolder = !isFolder && isEmojiAssetOfKind(stored);
  // Text that is neither an emoji nor a known picture gives nothing here, so the choice goes on
  // below as if none were stored.
  const chosen = !isOfFolder && emojiIcon(isOpen && stored ? openedFolderPicture(stored) : stored);
  if (chosen) return chosen;
  if (isFolder) return FolderOneIcon;
  // The order decides for a note of several kinds: a recording that is also a drawing shows as a
  // recording.
  if (zib?.hasPowerup(AudioRecording)) return RecordLectureIcon;
  if (zib?.isDrawing()) {
    const { InfiniteCanvas } = PowerupSlotCodes.HandwrittenDocument;
    return zib.getPowerupPropertyBoolean(HandwrittenDocument, InfiniteCanvas) ? DrawingShapesIcon : DrawingPenIcon;
  }
  if (zib?.hasPowerup(BuiltInPowerupCode.UploadedFile)) return FileIcon;
  return zib?.hasPowerup(BuiltInPowerupCode.DailyDocument) ? CalendarAltIcon : TextDocumentIcon;
}
