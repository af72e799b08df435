import { type ReactElement, useEffect } from "react";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useSharedAudioPlayer } from "../player/current_player.ts";
import { PlaybackBar } from "./playback_bar.tsx";

/** Plays the recording of a lecture over the slides that were shown in it. */
export function LinkedRecordingBar({ audioRecordingZibId }: { audioRecordingZibId: string }): ReactElement | null {
  const recording = useReactive(
    () => getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(audioRecordingZibId),
    [audioRecordingZibId],
    "LinkedRecordingBar",
  );
  const player = useSharedAudioPlayer(recording);
  useEffect(() => {
    // What cannot be played is reported, and its bar stays at rest.
    if (recording) void player?.initFromZibObject(recording, true).catch(() => {});
  }, [recording, player]);
  if (!player) return null;
  return (
    <div className="-translate-x-1/2 absolute bottom-[68px] left-1/2 w-[440px] max-w-[90%] overflow-hidden rounded-md border zq-clr-border zq-clr-background-elevated shadow-(--shadow-high)">
      <PlaybackBar player={player} />
    </div>
  );
}
