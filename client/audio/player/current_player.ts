import { useEffect, useState } from "react";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { FocusId } from "#client/records/focus_id.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { type Computation, Tracker } from "#client/runtime/signals/tracker.ts";
import { useTrackerReactive } from "#client/runtime/signals/tracker_hook.ts";
import { LazyKeyedMap } from "#client/runtime/values/lazy_keyed_map.ts";
import { orAfter } from "#client/runtime/waiting/sleep.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { sourceReaders } from "../needs.ts";
import { hasOpenedRecording } from "../recording_on_screen.ts";
import { AudioPlayerController } from "./audio_player.ts";
import { activeMark } from "./timeline.ts";

const LONGEST_LOAD_MS = 20_000;
/** In seconds: how far the position may be from a place that was asked for. */
const SEEK_TOLERANCE = 3;

/** One for each recording on screen, for all that shows it. */
const sharedPlayers = new Map<string, { player: AudioPlayerController; consumers: number }>();
const currentPlayer = new ReactiveVar<AudioPlayerController | undefined>(undefined);
const loadedFlags = new LazyKeyedMap((_recordingId: string) => new WaitableFlag("hasLoadedAudioFlagRef"));
const pendingSeeks = new Map<string, number>();

/** That of the recording which was opened last and is still on screen. */
export const getCurrentAudioPlayer = (): AudioPlayerController | undefined => currentPlayer.getNonReactive();
/** Reactive. */
export const readCurrentAudioPlayer = (): AudioPlayerController | undefined => currentPlayer.get();

/** Rises when the recording can be heard in its view. */
export const getOrCreateAudioLoadedFlag = (recordingId: string): WaitableFlag => loadedFlags.get(recordingId);

/** In a view component. Never that of the recording before, while it changes. */
export function useSharedAudioPlayer(recording?: ZibObject): AudioPlayerController | undefined {
  const key = recording && `${recording.owner}/${recording._id}`;
  const [held, setHeld] = useState<{ key: string; player: AudioPlayerController }>();
  useEffect(() => {
    if (!key) return;
    const entry = sharedPlayers.get(key) ?? { player: new AudioPlayerController(), consumers: 0 };
    sharedPlayers.set(key, entry);
    entry.consumers++;
    currentPlayer.set(entry.player);
    hasOpenedRecording.set(true);
    setHeld({ key, player: entry.player });
    return () => {
      entry.consumers--;
      // A view that comes back at once, such as in another pane, plays on.
      queueMicrotask(() => release(key, entry));
    };
  }, [key]);
  return held?.key === key ? held?.player : undefined;
}

function release(key: string, entry: { player: AudioPlayerController; consumers: number }): void {
  if (entry.consumers > 0 || sharedPlayers.get(key) !== entry) return;
  const recording = entry.player.zibObjectDidInitFrom;
  if (recording) getOrCreateAudioLoadedFlag(recording._id).set(false);
  entry.player.cleanUp();
  sharedPlayers.delete(key);
  if (getCurrentAudioPlayer() === entry.player) currentPlayer.set([...sharedPlayers.values()].at(-1)?.player);
}

/** Plays a recording from a moment on. It is opened first when nothing shows it. */
export async function seekRecordingAndPlay({
  audioRecordingZibId: id,
  timestampMs,
  knowledgeBaseId,
  focusId,
  pairedOriginZibId,
}: {
  audioRecordingZibId: string;
  timestampMs: number;
  knowledgeBaseId: string;
  focusId?: FocusId;
  pairedOriginZibId?: string;
}): Promise<void> {
  const seek = async () => {
    const player = getCurrentAudioPlayer();
    if (player?.zibObjectDidInitFrom?._id !== id) return false;
    pendingSeeks.set(id, timestampMs);
    await player.seekTo(Math.max(0, timestampMs / 1000), true);
    await player.play();
    return true;
  };
  if (await seek()) return;
  const zibs = getZibCollection(knowledgeBaseId);
  const recording = await zibs.findOneAsync(id);
  if (!recording) return;
  await sourceReaders().openPDFOrWebOrAudioReader(recording, focusId, {
    forceOtherPane: true,
    fromDocumentSourcePill: pairedOriginZibId ? await zibs.findOneAsync(pairedOriginZibId) : undefined,
  });
  await orAfter(LONGEST_LOAD_MS, getOrCreateAudioLoadedFlag(id).waitUntilTrue());
  await seek();
}

/** Whether the position comes from a link, so that the view scrolls there once. In milliseconds. */
export function takePendingRecordingSeek(recordingId: string, currentSeconds: number): number | undefined {
  const pending = pendingSeeks.get(recordingId);
  if (pending === undefined || Math.abs(pending / 1000 - currentSeconds) >= SEEK_TOLERANCE) return undefined;
  pendingSeeks.delete(recordingId);
  return pending;
}

/** The times that are on screen as marks, such as those of key moments, and how often each is shown. */
const shownMarks = new Map<number, number>();
const activeTimestamp = new ReactiveVar<number | undefined>(undefined);
let markWatch: Computation | undefined;

/** In a view component: whether this mark, in seconds, is the last one that has been passed. */
export function useIsActiveRecordingTimestamp(timestamp: number): boolean {
  useEffect(() => {
    shownMarks.set(timestamp, (shownMarks.get(timestamp) ?? 0) + 1);
    markWatch ??= Tracker.autorun(() => {
      const now = readCurrentAudioPlayer()?.readSnapshot();
      activeTimestamp.set(now?.loaded ? activeMark([...shownMarks.keys()], now.currentTime) : undefined);
    }, "activeRecordingTimestamp");
    markWatch.invalidate();
    return () => {
      const left = shownMarks.get(timestamp)! - 1;
      if (left > 0) shownMarks.set(timestamp, left);
      else shownMarks.delete(timestamp);
      if (shownMarks.size > 0) return;
      markWatch?.stop();
      markWatch = undefined;
    };
  }, [timestamp]);
  return useTrackerReactive(() => activeTimestamp.get() === timestamp, [timestamp], "useIsActiveRecordingTimestamp");
}
