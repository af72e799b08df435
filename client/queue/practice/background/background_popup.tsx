/*
 * Lets the user make a background and see it at once. Each control builds a whole new background
 * from the present one and hands it up to one change function, which sets it as pending. The popup
 * and its preview read that pending choice reactively, so both render again from it, and no second
 * copy of the colours has to be kept in step. Component state holds just which colour is being
 * edited and which card is shown.
 */
import { type ReactElement, type ReactNode, useState } from "react";
import { HexColorPicker } from "react-colorful";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useUnwrittenWork } from "#client/ui/hooks/use_unwritten_work.ts";
import { settingsPage } from "#client/ui/needs.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import {
  backgroundOfChoice,
  DEFAULT_GLOW,
  normalizeBackground,
  type ThemeBackground,
} from "#client/ui/theme/background_themes.ts";
import { mixColors } from "#client/ui/theme/color_math.ts";
import { BackgroundPresetPicker } from "./background_choice.tsx";
import { BackgroundColorField, BackgroundPreviewNavButton, GradientHandle } from "./background_controls.tsx";
import { angleTo, endOfGradient } from "./background_input.ts";
import { CardSketch } from "./card_sketch.tsx";
import "./background.css";
import {
  getBackgroundChoice,
  getPageLook,
  hasPendingBackground,
  savePendingBackground,
  setPendingBeautifulQueueBackground,
} from "./page_background.ts";

export interface BackgroundPopupProps {
  /** From the settings the way leads back there. */
  origin: "queue" | "settings";
  /** What is shown on the background, one at a time. */
  cards: readonly ReactNode[];
}

export function showBeautifulQueueBackgroundPopup({ cards, origin }: BackgroundPopupProps): void {
  // Without cards two sketches stand in, so the preview has at least one to show and never divides
  // by a length of zero.
  const shown = cards.length > 0 ? cards : [<CardSketch key="focused" />, <CardSketch key="outline" isOutline />];
  setPopupContent(<BackgroundPopup cards={shown} />, {
    title: translate("Background of practice"),
    size: "content",
    maxWidth: "calc(100vw - 32px)",
    onClose() {
      // The popup that closes would take the new one along.
      if (origin === "settings") setTimeout(() => settingsPage().open("Labs"));
    },
  });
}

/** What is chosen shows at once, here and behind the popup, and is kept when this closes, or the window does. */
function BackgroundPopup({ cards }: Pick<BackgroundPopupProps, "cards">): ReactElement {
  useUnwrittenWork(hasPendingBackground, savePendingBackground);
  const choice = useReactive(() => getBackgroundChoice(), [], "backgroundPopup");
  // Undefined while a preset is chosen. Then no segment is selected, and neither the colour fields
  // nor the handles show.
  const custom = "custom" in choice ? choice.custom : undefined;
  // Normalized here as well as when it is saved, so that what shows already has the form that is
  // stored.
  const change = (background: ThemeBackground) =>
    setPendingBeautifulQueueBackground({ custom: normalizeBackground(background) });
  return (
    <div className="queue-background-popup">
      <Preview cards={cards} custom={custom} onChange={change} />
      <div className="flex w-[272px] flex-col gap-4 max-sm:w-full">
        <BackgroundPresetPicker />
        <SegmentedControl
          theme="pill"
          aria-label={translate("A background of your own")}
          value={custom?.type}
          onSelect={(type: ThemeBackground["type"] | undefined) =>
            type && change(withType(backgroundOfChoice(choice, "light"), type))
          }
          segments={[
            { value: "solid" as const, label: translate("Plain") },
            { value: "linear", label: translate("Gradient") },
            { value: "radial", label: translate("Glow") },
          ]}
        />
        {custom && <Colors custom={custom} onChange={change} />}
        <Button kind="primary" className="mt-auto" onClick={() => void closePopup()}>
          {translate("Done")}
        </Button>
      </div>
    </div>
  );
}

/** A gradient begins with two colours that can be told apart. */
function withType(background: ThemeBackground, type: ThemeBackground["type"]): ThemeBackground {
  // Capitals don't count: "#FFFFFF" and "#ffffff" are one colour, so the second is replaced by the
  // first mixed with black. Two that differ pass through as they are.
  const [first, second] = background.colors;
  const isPlain = first.toLowerCase() === second.toLowerCase();
  return { ...background, type, colors: [first, isPlain ? mixColors(first, "#000000", 0.2) : second] };
}

interface CustomProps {
  custom: ThemeBackground;
  onChange(background: ThemeBackground): void;
}

/**
 * One picker serves both colours. The field that was focused last decides which of them it edits.
 */
function Colors({ custom, onChange }: CustomProps): ReactElement {
  const [active, setActive] = useState(0);
  const { colors, type } = custom;
  // The second field may have been active before the type became solid. The picker must then go to
  // the first colour, the one that has a field.
  const place = type === "solid" ? 0 : active;
  // The picker passes a colour alone and so changes the active one. A field passes its own index
  // as well and doesn't depend on what is active.
  const change = (color: string, at = place) => {
    // with() copies the array, so the colours of the present choice stay untouched. Its result is
    // no longer a pair to the type checker, hence the new one below.
    const [first, second] = colors.with(at, color);
    onChange({ ...custom, colors: [first!, second!] });
  };
  const labels = type === "solid" ? [translate("Color")] : [translate("From"), translate("To")];
  return (
    <>
      <div className="flex gap-2">
        {labels.map((label, i) => (
          <BackgroundColorField
            key={label}
            label={label}
            color={colors[i]!}
            active={i === place}
            onFocus={() => setActive(i)}
            onChange={(color) => change(color, i)}
          />
        ))}
      </div>
      <HexColorPicker color={colors[place]} onChange={change} />
    </>
  );
}

/**
 * Partial makes custom optional, since a preset has none, but it loosens onChange too, which is
 * therefore required again.
 */
interface PreviewProps extends Partial<CustomProps>, Pick<BackgroundPopupProps, "cards"> {
  onChange(background: ThemeBackground): void;
}

function Preview({ cards, custom, onChange }: PreviewProps): ReactElement {
  const [place, setPlace] = useState(0);
  const look = useReactive(() => getPageLook({ isPreview: true }), [], "backgroundPreview");
  // In JavaScript -1 % 2 is -1, so the length is added first: from card 0 of 2, back gives (0 - 1
  // + 2) % 2, which is 1.
  const go = (by: number) => setPlace((place + by + cards.length) % cards.length);
  return (
    <div style={look?.style} className={`queue-background-preview ${look?.isDark ? "dark" : ""}`}>
      {cards[place]}
      {cards.length > 1 && (
        <div className="absolute inset-x-0 bottom-3 flex justify-center gap-2">
          <BackgroundPreviewNavButton direction="previous" onClick={() => go(-1)} />
          <BackgroundPreviewNavButton direction="next" onClick={() => go(1)} />
        </div>
      )}
      {custom && <Handles custom={custom} onChange={onChange} />}
    </div>
  );
}

function Handles({ custom, onChange }: CustomProps): ReactElement | null {
  const { angle, colors, glow = DEFAULT_GLOW, type } = custom;
  if (type === "solid") return null;
  // A glow has one handle. Its new x and y are laid over the old glow, so anything else that
  // belongs to it is kept.
  if (type === "radial") {
    return (
      <GradientHandle
        at={glow}
        color={colors[0]}
        label={translate("Middle of the glow")}
        onMove={(to) => onChange({ ...custom, glow: { ...glow, ...to } })}
      />
    );
  }
  // Both ends come from the one angle, so moving one turns the other as well. At 90 degrees the
  // start stands at 12, 50 and the end at 88, 50. An arrow key down takes the end to 88, 52, which
  // angleTo makes 93 degrees, and both are drawn anew from that.
  return (
    <>
      {[translate("From"), translate("To")].map((label, i) => (
        <GradientHandle
          key={label}
          at={endOfGradient(angle, i === 0)}
          color={colors[i]!}
          small={i === 0}
          label={label}
          onMove={(to) => onChange({ ...custom, angle: angleTo(to, i === 0) })}
        />
      ))}
    </>
  );
}
