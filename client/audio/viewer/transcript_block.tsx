/*
 * Draws one block of a transcript, and keeps the look of the text with its recording. `Block`
 * picks the drawing by the block's kind; times and buttons can't be selected, so marking text
 * catches just the words. The entries of `appearanceOfTranscript` store font, size and line
 * spacing as properties of the recording, and `typeOfTranscript` reads the same slots back as CSS
 * for the element around the blocks.
 */
import type { CSSProperties, ReactElement } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { formatRecordingClock } from "#client/runtime/values/clock_text.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { PlayFilledIcon } from "#client/ui/icons/icons.ts";
import { ReplyView } from "#client/ui/markdown/reply_view.tsx";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import type { TranscriptBlock } from "./transcript_text.ts";

/**
 * The callbacks decide what can be done: without `onPlay` the time of a text is a disabled button,
 * without `onWrite` a silent stretch has no button to generate.
 */
interface BlockProps {
  block: TranscriptBlock;
  /** A server listens to what nobody has written down yet. */
  isWriting?: boolean;
  /** Nobody can hear yet what is being recorded. */
  onPlay?(seconds: number): void;
  /** Has these files written down. */
  onWrite?(audioFileNames: readonly string[]): void;
}

/** A paragraph, a bullet or a heading of what was said, or a stretch without words. */
export function Block({ block, isWriting, onPlay, onWrite }: BlockProps): ReactElement {
  if (block.kind === "heading") return <Heading>{block.text}</Heading>;
  if (block.kind === "silent") {
    const [start, end] = [block.start, block.end].map(formatRecordingClock);
    // With an empty list of files the stretch can still be played, but not written down.
    return (
      <div className="my-2 ml-11 flex flex-wrap gap-1 select-none" data-drawn="">
        <Button
          kind="quiet"
          startEnhancer={PlayFilledIcon}
          aria-label={translate("Play Audio")}
          onClick={() => onPlay?.(block.start)}
        >
          {start} – {end}
        </Button>
        {onWrite && block.audioFileNames.length > 0 && (
          <Button kind="quiet" isLoading={isWriting} onClick={() => onWrite(block.audioFileNames)}>
            {isWriting ? translate("Being transcribed") : translate("Generate Transcript")}
          </Button>
        )}
      </div>
    );
  }
  // Level 0 means no bullet. Bullets count from 1 and the first isn't moved in: levels 1, 2 and 3
  // get margins of 0, 20 and 40 pixels. The time is compared with undefined because 0 is a real
  // one.
  const { seconds, text, level = 0 } = block;
  return (
    <div className={`flex ${level > 0 ? "mb-1" : "mb-3"}`}>
      {/* Whoever marks words does not mean the times between them. */}
      <span data-drawn="" className="w-14 shrink-0 select-none">
        {seconds !== undefined && (
          <button
            type="button"
            title={translate("Play from here")}
            disabled={!onPlay}
            onClick={({ currentTarget, detail }) => {
              // `detail` is the number of pointer clicks, and 0 when the button was pressed with
              // Enter or Space.
              onPlay?.(seconds);
              // The blank then pauses, and doesn't jump back. Whoever goes by keys goes on from here.
              if (detail > 0) currentTarget.closest("section")?.querySelector<HTMLElement>("[data-play]")?.focus();
            }}
            className="text-xs tabular-nums zq-clr-content-tertiary enabled:hover:zq-clr-content-accent"
          >
            {formatRecordingClock(seconds)}
          </button>
        )}
      </span>
      <div data-seconds={seconds} style={{ marginInlineStart: 20 * Math.max(0, level - 1) }}>
        {level > 0 ? <ReplyView>{`- ${text}`}</ReplyView> : <ReplyView inline>{text}</ReplyView>}
      </div>
    </div>
  );
}

/**
 * Takes one emoji with its variation sign, skin tone or joined parts, and the blanks after it.
 * Digits and "#" are not pictographic, so a heading such as "2 Cells" stays whole.
 */
const LEADING_EMOJI = /^(\p{Extended_Pictographic}(?:\uFE0F|\p{Emoji_Modifier}|\u200D\p{Extended_Pictographic})*)\s*/u;

/** A model likes to begin them with an emoji, which nobody wants to hear read. */
function Heading({ children: text }: { children: string }): ReactElement {
  // The whole match includes the blanks, the group only the emoji. For "💡 Light" three code units
  // are cut and "Light" is left; without a match nothing is cut.
  const [whole = "", emoji] = LEADING_EMOJI.exec(text) ?? [];
  return (
    <h2 className="pt-[18px] pb-1 pl-14 font-[650] text-lg">
      {emoji && <span aria-hidden>{emoji} </span>}
      <ReplyView inline>{text.slice(whole.length)}</ReplyView>
    </h2>
  );
}

const { FontFamily, FontSize, LineHeight } = PowerupSlotCodes.AudioRecording;
/**
 * A stored value is rounded up to the next of these steps. What lies above the last gets the
 * fallback below.
 */
const sizes = [12, 14, 16, 18] as const;
const lineHeights = [1, 1.25, 1.5] as const;

/** Each recording keeps its own. Reactive. */
export function typeOfTranscript(recording: ZibObject | undefined): CSSProperties {
  const read = (slot: string) => recording?.getPowerupProperty(BuiltInPowerupCode.AudioRecording, slot) ?? "";
  // A size of "13" becomes 14, and "40" becomes 20. An empty slot parses to NaN, which fails the
  // test for more than 0, so the style is left out and the surrounding one applies.
  const [size, lineHeight] = [Number.parseInt(read(FontSize), 10), Number.parseFloat(read(LineHeight))];
  return {
    ...(read(FontFamily) === "source-serif" && { fontFamily: "serif" }),
    ...(size > 0 && { fontSize: sizes.find((each) => size <= each) ?? 20 }),
    ...(lineHeight > 0 && {
      lineHeight: lineHeights.find((each) => lineHeight <= each) ?? (lineHeight <= 1.75 ? "1.75rem" : 2),
    }),
  };
}

/** Without a value it looks like other text. */
export function appearanceOfTranscript(recording: ZibObject): MenuEntry[] {
  const { AudioRecording } = BuiltInPowerupCode;
  // An empty slot counts as undefined, which ticks the default entry. Others are compared as exact
  // text: a stored size of "16" ticks no entry, though it is still applied.
  const choice = (slot: string, value: string | undefined, label: string) => ({
    label,
    isSelected: (recording.refind()?.getPowerupProperty(AudioRecording, slot) || undefined) === value,
    action: () => void recording.setPowerupPropertyAsEnum(AudioRecording, slot, value),
  });
  return [
    { heading: translate("Font") },
    choice(FontFamily, undefined, translate("Plain")),
    choice(FontFamily, "source-serif", translate("Like a book")),
    { heading: translate("Size") },
    choice(FontSize, undefined, translate("Normal")),
    ...["18", "20"].map((size) => choice(FontSize, size, translate("{{size, number}} px", { size: Number(size) }))),
    { heading: translate("Line spacing") },
    choice(LineHeight, "1.25", translate("Narrow")),
    choice(LineHeight, undefined, translate("Normal")),
    choice(LineHeight, "2", translate("Wide")),
  ];
}
