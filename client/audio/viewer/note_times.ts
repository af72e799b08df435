import { formatRecordingClock } from "#client/runtime/values/clock_text.ts";
import "./note_times.css";
import { LineBadges } from "#client/editor/outline/badges/line_badges.ts";
import { findZib } from "#client/editor/outline/notes/zib_notes.ts";
import type { OutlineOnScreen } from "#client/editor/outline/outlines_on_screen.ts";
import type { EditorTreeNode } from "#client/editor/outline/tree/editor_tree_node.ts";
import { type Computation, Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import type { FocusId, FocusProps } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { isTypedSign } from "#client/ui/focus/key_letter.ts";
import { readCurrentAudioPlayer } from "../player/current_player.ts";
import { activeMark } from "../player/timeline.ts";

/**
 * Beside each line that was written during the recording which is open: the moment at which it was. A click plays what was said
 * then.
 */
export class NoteTimes extends LineBadges<number> {
  private readonly secondsByBadge = new Map<HTMLElement, number>();
  private readonly activeWatch: Computation;
  /** Where somebody was writing before listening. */
  private left: { path: FocusId; props: FocusProps | undefined } | undefined;

  constructor(outline: OutlineOnScreen) {
    super(outline);
    this.activeWatch = Tracker.autorun(() => {
      const player = readCurrentAudioPlayer()?.readSnapshot();
      this.markActive(player?.loaded ? player.currentTime : undefined);
    }, "NoteTimes.active");
  }

  override dispose(): void {
    super.dispose();
    this.activeWatch.stop();
  }

  protected read(node: EditorTreeNode): number | undefined {
    const { controller } = this.outline;
    const player = readCurrentAudioPlayer();
    if (!player?.isLoaded() || node.zibId === controller.tree.rootId) return undefined;
    const zib = findZib(controller, node.zibId);
    return zib?.createdAt && !zib.isTextEmpty()
      ? player.getAudioTimestampInSecondsForUnixTime(zib.createdAt)
      : undefined;
  }

  protected dependOn({ zibId }: EditorTreeNode): void {
    readCurrentAudioPlayer()?.hasLoadedFlag.getReactive();
    findZib(this.outline.controller, zibId)?.isTextEmpty();
  }

  protected draw(badge: HTMLElement, seconds: number): void {
    this.secondsByBadge.set(badge, seconds);
    badge.classList.add("audio-note-time");
    badge.textContent = formatRecordingClock(seconds);
    badge.title = translate("Play from here");
    badge.onclick = ({ pointerType }) => {
      const player = readCurrentAudioPlayer();
      void player?.seekTo(seconds, true).then(() => player.play());
      // With the caret, the keyboard on the screen would go.
      if (pointerType !== "touch") this.giveKeysTo(player?.zibObjectDidInitFrom?._id);
    };
  }

  /** The blank then pauses, and is no part of the line. What is written after listening is. */
  private giveKeysTo(recordingId: string | undefined): void {
    const button = document.querySelector<HTMLElement>(`[data-play="${recordingId}"]`);
    if (!button) return;
    const path = FocusManager.getFocusedElementId();
    if (path && this.outline.controller.focus.isInOutline) this.left = { path, props: FocusManager.getFocusProps() };
    FocusManager.blurFocusedElement();
    button.focus();
    const { left } = this;
    const leaving = new AbortController();
    const { signal } = leaving;
    button.addEventListener("blur", () => leaving.abort(), { signal });
    const writeOn = (event: KeyboardEvent) => {
      if (left && isTypedSign(event) && event.key !== " ") FocusManager.takeFocus(left.path, left.props);
    };
    button.addEventListener("keydown", writeOn, { signal });
  }

  private markActive(now: number | undefined): void {
    for (const badge of this.secondsByBadge.keys()) if (!badge.isConnected) this.secondsByBadge.delete(badge);
    const active = now === undefined ? undefined : activeMark([...this.secondsByBadge.values()], now);
    for (const [badge, seconds] of this.secondsByBadge) badge.toggleAttribute("data-active", seconds === active);
  }
}
