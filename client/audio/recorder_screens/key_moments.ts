import { useEffect, useState } from "react";
import { keepImageFiles } from "#client/editor/images/image_files.ts";
import { imageSlotOfImagePowerup } from "#client/model/payloads/pictures.ts";
import { isRichTextImageItem } from "#client/model/rich_text/elements.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { ImageElement, RichText } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { Computation } from "#client/runtime/signals/tracker.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { Env } from "#libs/shared/env.ts";
import { recordedSecondsAt } from "../recording/recording_notes.ts";
import { LectureRecordingSession, type TimelineSegment } from "../recording/recording_session.ts";

/** Something that somebody marked while it was said: a line to come back to, a photo, or a note where none can be seen. */
export interface RecordingHighlight {
  kind: "flag" | "photo" | "note";
  zibId: string;
  timestampSeconds: number;
  text: string;
  photo?: ImageElement;
  isTicked: boolean;
}

/** Reactive, in the order of their times. */
function keyMomentsOf(notes: ZibObject, timeline: readonly TimelineSegment[]): RecordingHighlight[] {
  const since = timeline[0]?.startTime ?? Number.POSITIVE_INFINITY;
  return notes
    .allDescendants()
    .filter((zib) => (zib.createdAt ?? 0) >= since)
    .flatMap((zib): RecordingHighlight[] => {
      const status = zib.getTodoStatus();
      const photo = photoOf(zib);
      const text = zib.getKeyAsString();
      // On a phone the recorder covers the notes.
      const isNote = !status && !photo && Env.mobile.mode.isPhone && text.trim() !== "" && !zib.isSlotProperty();
      if (!status && !photo && !isNote) return [];
      return [
        {
          kind: photo ? "photo" : status ? "flag" : "note",
          zibId: zib._id,
          timestampSeconds: recordedSecondsAt(timeline, zib.createdAt!),
          text,
          photo,
          isTicked: status === "Finished",
        },
      ];
    })
    .sort((a, b) => a.timestampSeconds - b.timestampSeconds);
}

const photoOf = (zib: ZibObject): ImageElement | undefined =>
  [...(imageSlotOfImagePowerup(zib) ?? []), ...(zib.key ?? [])].filter(isRichTextImageItem).find(({ url }) => url);

/** Typing never waits for it. */
const REREAD_AFTER_MS = 300;

/** In a view component: what was marked during the recording that runs. */
export function useKeyMoments(notes: ZibObject | undefined): readonly RecordingHighlight[] {
  const [moments, setMoments] = useState<readonly RecordingHighlight[]>([]);
  useEffect(() => {
    if (!notes) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const reading = new Computation("useKeyMoments", () => {
      timer ??= setTimeout(read, REREAD_AFTER_MS);
    });
    const read = () => {
      timer = undefined;
      setMoments(reading.track(() => keyMomentsOf(notes, LectureRecordingSession.recordingTimelineSegments.get())));
    };
    read();
    return () => {
      clearTimeout(timer);
      reading.stop("useKeyMoments");
    };
  }, [notes]);
  return notes ? moments : [];
}

/** `markedAt`: when the user began. What they want to keep of it was said then. */
export async function addNote(notes: ZibObject, text: string, markedAt: number): Promise<void> {
  await writeGuarantee("addRecordingNote", () => addLine(notes, [text], markedAt));
}

/** At the end of the notes. The caret stays where the user writes. */
export function addFlag(notes: ZibObject, text: string, markedAt: number): Promise<void> {
  return writeGuarantee("addRecordingFlag", async () => {
    const flag = await addLine(notes, [text], markedAt);
    await flag.setTodoStatus("Unfinished");
  });
}

/** Of the board, for example. On a phone the camera opens. */
export async function addPhotoHighlight(notes: ZibObject): Promise<void> {
  const markedAt = currentTimeMs();
  const images = await keepImageFiles(await choosePhotos());
  await writeGuarantee("addRecordingPhoto", async () => {
    for (const image of images) await addLine(notes, [image], markedAt);
  });
}

/** Before a last line that is empty or has the caret: the user writes there. On a phone the recorder covers the notes. */
async function addLine(notes: ZibObject, text: RichText, markedAt: number): Promise<ZibObject> {
  const lines = await notes.childrenZibAsync();
  const last = lines.at(-1);
  const hasCaret = !Env.mobile.mode.isPhone && FocusManager.getFocusedElementId()?.some(({ key }) => key === last?._id);
  const isWriting = last && (hasCaret || (last.isTextEmpty() && !last.hasChildren()));
  const fields = { [ZibFieldKeys.KEY]: text, [ZibFieldKeys.CREATED_AT]: markedAt };
  return createChildZib(notes, fields, isWriting ? lines.length - 1 : lines.length);
}

function choosePhotos(): Promise<File[]> {
  return new Promise((resolve) => {
    const input = document.createElement("input");
    Object.assign(input, { type: "file", accept: "image/*", multiple: true, capture: "environment" });
    input.onchange = () => resolve([...(input.files ?? [])]);
    input.oncancel = () => resolve([]);
    input.click();
  });
}
