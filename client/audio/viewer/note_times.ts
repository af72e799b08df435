/*
 * Shows beside lines of an outline the moment of the open recording at which each was created, and
 * marks those of the moment being played. `read` gives the seconds for a line, `draw` puts them on
 * its badge and keeps them in `secondsByBadge`, and a separate autorun goes through that map
 * whenever the player changes. A click seeks, then plays, and unless it came by touch hands the
 * blank key to the player through `pauseByBlank`.
 */
import { formatRecordingClock } from "#client/runtime/values/clock_text.ts";
import "./note_times.css";
import { LineBadges } from "#client/editor/outline/badges/line_badges.ts";
import { findZib } from "#client/editor/outline/notes/zib_notes.ts";
import type { OutlineOnScreen } from "#client/editor/outline/outlines_on_screen.ts";
import type { EditorTreeNode } from "#client/editor/outline/tree/editor_tree_node.ts";
import { type Computation, Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { isTypedSign } from "#client/ui/focus/key_letter.ts";
import type { AudioPlayerController } from "../player/audio_player.ts";
import { readCurrentAudioPlayer } from "../player/current_player.ts";
import { activeMark } from "../player/timeline.ts";

/**
 * Beside each line that was written during the recording which is open: the moment at which it was. A click plays what was said
 * then.
 */
export class NoteTimes extends LineBadges<number> {
  /**
   * Filled by `draw` and cleared of badges that have left the page by `markActive`, so it does not
   * hold on to removed elements.
   */
  private readonly secondsByBadge = new Map<HTMLElement, number>();
  private readonly activeWatch: Computation;

  constructor(outline: OutlineOnScreen) {
    super(outline);
    // Must come after `super`, as `markActive` needs `secondsByBadge`, which is set up only once
    // `super` has returned.
    this.activeWatch = Tracker.autorun(() => {
      const player = readCurrentAudioPlayer()?.readSnapshot();
      this.markActive(player?.loaded ? player.currentTime : undefined);
    }, "NoteTimes.active");
  }

  override dispose(): void {
    super.dispose();
    this.activeWatch.stop();
  }

  /**
   * Undefined means no time for the line: while no recording is loaded, for the root, and for a
   * line without text or creation time.
   */
  protected read(node: EditorTreeNode): number | undefined {
    const { controller } = this.outline;
    const player = readCurrentAudioPlayer();
    if (!player?.isLoaded() || node.zibId === controller.tree.rootId) return undefined;
    const zib = findZib(controller, node.zibId);
    return zib?.createdAt && !zib.isTextEmpty()
      ? player.getAudioTimestampInSecondsForUnixTime(zib.createdAt)
      : undefined;
  }

  /**
   * The results are dropped. The calls are made for what they read, the same things on which
   * `read` bases its answer.
   */
  protected dependOn({ zibId }: EditorTreeNode): void {
    readCurrentAudioPlayer()?.hasLoadedFlag.getReactive();
    findZib(this.outline.controller, zibId)?.isTextEmpty();
  }

  protected draw(badge: HTMLElement, seconds: number): void {
    // Drawing a badge again replaces its seconds, and `onclick` below replaces its handler, so one
    // click never seeks twice.
    this.secondsByBadge.set(badge, seconds);
    badge.classList.add("audio-note-time");
    badge.textContent = formatRecordingClock(seconds);
    badge.title = translate("Play from here");
    badge.onclick = ({ pointerType }) => {
      const player = readCurrentAudioPlayer();
      if (!player) return;
      // Playing waits for the seek, or the old place would be heard first.
      void player.seekTo(seconds, true).then(() => player.play());
      // A finger pauses by the button.
      if (pointerType === "touch") return;
      // A press on another badge ends the listening of the last one, since a badge is not on the
      // player. Two listeners would pause and play at once.
      pauseByBlank(player);
      // The slider of the player keeps the keys once it was pressed.
      const { editor } = this.outline.controller.focus;
      if (document.activeElement !== editor?.element) editor?.focus();
    };
  }

  private markActive(now: number | undefined): void {
    for (const badge of this.secondsByBadge.keys()) if (!badge.isConnected) this.secondsByBadge.delete(badge);
    // Without a time nothing equals `active`, so each mark is taken away. Lines with the same
    // seconds are marked together.
    const active = now === undefined ? undefined : activeMark([...this.secondsByBadge.values()], now);
    for (const [badge, seconds] of this.secondsByBadge) badge.toggleAttribute("data-active", seconds === active);
  }
}

/** Until another key is pressed, or anything but the player. The blank is no part of the text then, though the caret stays there. */
function pauseByBlank(player: AudioPlayerController): void {
  // One signal takes both listeners off. They capture at the window, so they get the key before
  // the editor does.
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  const onKeyDown = (event: KeyboardEvent) => {
    // Any other key ends the listening and still reaches the text, as nothing has stopped it yet.
    if (event.key !== " " || !isTypedSign(event)) return listening.abort();
    event.preventDefault();
    event.stopPropagation();
    // When a blank is held down during playback, the first event pauses and its repeats do not
    // start it again.
    if (player.isPlaying()) player.pause();
    else if (!event.repeat) void player.play();
  };
  window.addEventListener("keydown", onKeyDown, options);
  const onPointerDown = ({ target }: PointerEvent) => {
    // The element right above the play button is the whole bar, so its slider and skip buttons
    // count as the player too.
    const isOnPlayer = (target as Element).closest(":has(> [data-play])") !== null;
    if (!isOnPlayer) listening.abort();
  };
  window.addEventListener("pointerdown", onPointerDown, options);
}
