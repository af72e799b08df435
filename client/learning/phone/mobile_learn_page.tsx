/*
 * Turns an id into what can be learnt from it: a spinner until the source is there, then a
 * question if its recording has no words yet, then the panel with its menu. The recording, where
 * there is one, takes the place of the source in the panel and the menu.
 */
import { type ReactElement, useState } from "react";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { PanelOfSource } from "../panel/learn_pdf_panel.tsx";
import { PlanMenu } from "../panel/panel_menu.tsx";
import { RecordingWithoutWords } from "./recording_without_words.tsx";

const { AudioRecording } = BuiltInPowerupCode;

/** All that can be learnt from a source, on the whole screen. */
export function MobileLearnPage({ zibId }: { zibId: string }): ReactElement {
  // Both answers of the question set this flag. Without it, keeping the recording as it is would
  // bring the question back, since the transcript property would still be unset.
  const [isSettled, setSettled] = useState(false);
  const { source, recording } = useReactive(
    () => {
      const source = getZibCollection(CURRENT_KNOWLEDGE_BASE).findOneAsyncReactive(zibId);
      // The source itself is tried before its own sources, so the id of a note leads to the
      // recording it was taken from.
      return { source, recording: source && findRecording(source) };
    },
    [zibId],
    "mobileLearn",
  );
  if (!source) return <CenteredSpinner />;
  if (recording && !isSettled && !hasWords(recording)) {
    const settle = () => setSettled(true);
    return <RecordingWithoutWords recording={recording} zibId={zibId} onWords={settle} onKeep={settle} />;
  }
  return (
    <div className="relative h-full overflow-auto">
      <PanelOfSource source={recording ?? source} />
      {/* Beside the panel it stands in the bar above. */}
      <div className="absolute end-3 top-3">
        <PlanMenu source={recording ?? source} />
      </div>
    </div>
  );
}

/** It may have been opened through its notes. */
const findRecording = (zib: ZibObject): ZibObject | undefined =>
  [zib, ...zib.getSources()].find((each) => each.hasPowerup(AudioRecording));

const hasWords = (recording: ZibObject) =>
  recording.getPowerupPropertyBoolean(AudioRecording, PowerupSlotCodes.AudioRecording.HasTranscript);
