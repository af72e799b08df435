/*
 * Building blocks for landing pages: a feature with its icon, the heading that introduces the
 * application, and the links to the phone apps. They keep no state and draw what their props say.
 * The heading and the download block share one gradient, which translate puts around the marked
 * part of a sentence, so translators can move that part freely.
 */
import type { ReactElement, ReactNode } from "react";
import { translate } from "#client/runtime/translate.ts";
import { AppleIcon, IphoneIcon } from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { webAppBaseUrl } from "#libs/shared/env.ts";

interface LandingFeatureItemProps {
  icon: Icon;
  /**
   * Each name has to exist as a --hue- variable in the styles, since the colour is built from it.
   */
  iconColor: "blue" | "green" | "yellow" | "orange" | "red" | "purple";
  title: string;
  description: string;
  /** The block stands on a dark ground, whatever the theme. */
  darkMode?: boolean;
}

/**
 * The "dark" class sits on the block itself, so the variables used inside it, the ground of the
 * icon circle among them, can take their dark values while the page stays light.
 */
export function LandingFeatureItem(props: LandingFeatureItemProps): ReactElement {
  const { darkMode, description, icon: FeatureIcon, iconColor, title } = props;
  // "blue" becomes var(--hue-blue). The icon has it in full, and the circle behind it mixes 14% of
  // it with 86% of the primary background, so the tint follows the theme.
  const color = `var(--hue-${iconColor})`;
  return (
    <div className={`zq-clr-content-primary ${darkMode ? "dark" : ""}`}>
      <h3 className="flex items-center gap-2.5 font-semibold text-base">
        <span
          className="grid size-8 shrink-0 place-items-center rounded-full"
          style={{ color, background: `color-mix(in srgb, ${color} 14%, var(--background-primary))` }}
        >
          <FeatureIcon size={16} />
        </span>
        {title}
      </h3>
      <p className="mt-2 text-pretty text-md zq-clr-content-secondary">{description}</p>
    </div>
  );
}

/**
 * The gradient is a background clipped to the letters. It shows because the text is transparent;
 * with a text colour it would be covered.
 */
const gradientText = (part: string): ReactNode => (
  <span className="bg-linear-to-r from-(--hue-blue) to-(--hue-purple) bg-clip-text text-transparent">{part}</span>
);

interface WhatIsKessaroHeadingProps {
  screenType: "large" | "small";
  /**
   * Replaces the standard sentence. An empty string counts as a description and leaves the
   * paragraph empty; undefined brings the standard one.
   */
  description?: string;
  /** Where no other heading of the page says the same. */
  useHeadingTag?: boolean;
}

export function WhatIsKessaroHeading({ description, screenType, useHeadingTag }: WhatIsKessaroHeadingProps) {
  // As a div it looks the same but stays out of the outline of headings, so the page does not
  // announce the question twice.
  const Heading = useHeadingTag ? "h2" : "div";
  // Large takes a fifth of the width of its container, which suits a place beside other columns;
  // small fills the width it is given.
  const isLarge = screenType === "large";
  return (
    <div className={isLarge ? "w-1/5" : ""}>
      <Heading className={`text-balance font-bold ${isLarge ? "text-3xl" : "text-2xl"}`}>
        {translate<ReactNode>("What is <kessaroText>Kessaro?</kessaroText>", { kessaroText: gradientText })}
      </Heading>
      <p className="mt-3 text-pretty text-md zq-clr-content-secondary">
        {description ?? translate("All-in-one learning tool designed to supercharge learning & note-taking.")}
      </p>
    </div>
  );
}

/** The way to the phone, where there is a web site that has it. */
export function DownloadAppBlock({ webSite = webAppBaseUrl }: { webSite?: string }): ReactElement | null {
  // An omitted webSite falls back to webAppBaseUrl. If that is empty too, there is no target for
  // the badges and the block disappears with its heading.
  if (!webSite) return null;
  return (
    <section className="flex flex-col items-center gap-5 text-center">
      <h2 className="font-bold text-2xl">
        {translate<ReactNode>("Download the <appName>Kessaro</appName> app", { appName: gradientText })}
      </h2>
      <div className="flex flex-wrap justify-center gap-3">
        <StoreBadge icon={AppleIcon} name="iPhone" address={`${webSite}/download/ios`} />
        <StoreBadge icon={IphoneIcon} name="Android" address={`${webSite}/download/android`} />
      </div>
    </section>
  );
}

/**
 * Text and ground swap the two theme colours, so the badge stands out dark on a light page and
 * light on a dark one. The name is not translated; the line above it is.
 */
function StoreBadge({ address, icon: StoreIcon, name }: { address: string; icon: Icon; name: string }): ReactElement {
  return (
    <a
      href={address}
      target="_blank"
      rel="noopener noreferrer"
      className="flex h-14 items-center gap-3 rounded-md bg-(--content-primary) px-5 text-start text-(--background-primary)"
    >
      <StoreIcon size={26} />
      <span className="flex flex-col">
        <span className="text-xs leading-4">{translate("Download for")}</span>
        <span className="font-semibold text-lg leading-5">{name}</span>
      </span>
    </a>
  );
}
