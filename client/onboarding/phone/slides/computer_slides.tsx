/*
 * Leads from the phone to a computer: where to log in, why to begin there, and how to bring an
 * existing card collection along. The slides take the web site or the chosen device from
 * useOnboardingStep and leave turning the page to others. FreeSyncingSlide also mounts
 * DownloadLinkCopiedNotice, which waits a moment, copies the download link and says so for a few
 * seconds. When the slide goes away, the timers that are still pending are cancelled.
 */
import { type ReactElement, type ReactNode, useEffect, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { BottomMenuFolderIcon, ComputerIcon, UploadIcon } from "#client/ui/icons/icons.ts";
import { copiesDownloadLink } from "../onboarding_flow.ts";
import { useOnboardingStep } from "../onboarding_step.ts";
import { DevicesInCircles } from "../pictures/notes_pictures.tsx";
import { Badge, Paper, Stage } from "../pictures/sketch_parts.tsx";
import { OnboardingSlideText, OnboardingSlideTitle, Picture } from "./slide_parts.tsx";

/**
 * Without a webSite the sentence about logging in is left out, and the notice has no link to copy.
 * The relative box around the picture is what the notice is positioned against.
 */
export function FreeSyncingSlide(): ReactElement {
  const { webSite } = useOnboardingStep();
  return (
    <div className="flex flex-col gap-3">
      <OnboardingSlideTitle text="<normal>Instant</normal> Free Syncing" />
      <OnboardingSlideText>{translate("Kessaro works great on computers & mobile.")}</OnboardingSlideText>
      {webSite && (
        <OnboardingSlideText>
          {translate("Log in at {{webSite}}, or install the desktop computer app. ", {
            webSite: webSite.host,
          })}
        </OnboardingSlideText>
      )}
      <div className="relative my-auto">
        <Picture>
          <DevicesInCircles />
        </Picture>
        <DownloadLinkCopiedNotice />
      </div>
    </div>
  );
}

/**
 * Counted from the moment the link is known, so whoever leaves the slide within a second keeps
 * their clipboard as it was.
 */
const COPIES_AFTER_MS = 1000;
/**
 * Counted from the same start, not from the copying. With the delay and duration of the
 * transition, the notice fades in between about 2 and 3 seconds and out between 9 and 10, if
 * copying is quick.
 */
const FADES_AFTER_MS = 8000;

/** Who stays for a moment finds the way to the desktop application on the clipboard, and reads so. */
function DownloadLinkCopiedNotice(): ReactElement {
  const { copyText, routingState, webSite } = useOnboardingStep();
  const [isCopied, setCopied] = useState(false);
  const [isFaded, setFaded] = useState(false);
  // A string, not a URL object: the effect compares it by value, whereas a new object at each
  // render would restart the timers each time. The leading slash replaces any path that webSite
  // has.
  const link = webSite && copiesDownloadLink(routingState) ? new URL("/download", webSite).href : undefined;
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each visit
  useEffect(() => {
    if (!link) return;
    // The notice follows the result of copyText, so a copy that reports false leaves it empty and
    // transparent.
    const timers = [
      setTimeout(async () => setCopied(await copyText(link)), COPIES_AFTER_MS),
      setTimeout(() => setFaded(true), FADES_AFTER_MS),
    ];
    return () => timers.forEach(clearTimeout);
  }, [link]);
  // The span is there from the start, though empty, because screen readers announce a change
  // inside a status region more reliably than a region that appears with its text. The text stays
  // while fading, as isFaded touches only the opacity.
  return (
    <span
      role="status"
      className={`absolute top-0 left-1/2 w-max -translate-x-1/2 rounded-sm px-3 py-1.5 text-sm zq-clr-background-tertiary zq-clr-content-secondary transition-opacity delay-1000 duration-1000 ${isCopied && !isFaded ? "" : "opacity-0"}`}
    >
      {isCopied && translate("Desktop App Download Link Copied!")}
    </span>
  );
}

const onComputers = [
  "Type Notes",
  "Read & Upload PDFs",
  "Practice Flashcards",
  "Make AI Cards and Quizzes",
  "And more",
];

/**
 * Only "tablet" is named as such; any other device, or none chosen yet, reads as a laptop. The
 * word is translated by itself and then put into the title.
 */
export function StartOnComputerSlide(): ReactElement {
  const { selectionState } = useOnboardingStep();
  const device = selectionState.primaryDevice === "tablet" ? translate("tablet") : translate("laptop");
  return (
    <div className="flex flex-col gap-3">
      <OnboardingSlideTitle text="Start on your {{device}} instead?" values={{ device }} />
      <OnboardingSlideText>
        {translate<ReactNode>(
          "Students who use Kessaro on their main note-taking device are <highlight>90% more likely to get higher grades!</highlight>",
          { highlight: (part) => <b className="font-semibold zq-clr-content-accent">{part}</b> },
        )}
      </OnboardingSlideText>
      <Picture className="mt-2">
        <Stage className="items-center py-6">
          <ComputerIcon size={104} strokeWidth={1} className="zq-clr-content-accent" />
        </Stage>
      </Picture>
      <ul className="mt-2 flex flex-col gap-3 text-lg">
        {onComputers.map((what) => (
          <li key={what} className="flex gap-3">
            <span className="font-bold zq-clr-content-accent">✓</span>
            {translate(what)}
          </li>
        ))}
      </ul>
    </div>
  );
}

/**
 * The numbers come from the position in steps, so the array must stay in the order in which things
 * are done. The first step is a fragment because the host is set in bold between two translated
 * pieces. The file and the progress bar in the picture are drawn, and do not reflect a real
 * import.
 */
export function AnkiImportSlide(): ReactElement {
  const { webSite } = useOnboardingStep();
  const host = <b>{webSite?.host}</b>;
  const steps = [
    <>
      {translate("On your computer, visit")} {host} {translate("and log in")}
    </>,
    translate("Click your name, then “Import” in the top left."),
    translate("Open Anki and export your deck as .apkg"),
    translate("Upload your .apkg file to Kessaro"),
  ];
  return (
    <div className="flex flex-col gap-3">
      <OnboardingSlideTitle text="<bold>Import</bold> Your Anki Collection" />
      <OnboardingSlideText>
        {translate("All cards, scheduling data, and media can be imported in 2 minutes.")}
      </OnboardingSlideText>
      <h2 className="mt-2 font-semibold text-md">{translate("Simple Instructions:")}</h2>
      <ol className="flex flex-col gap-2.5 text-base">
        {steps.map((text, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: they never change
          <li key={index} className="flex gap-3">
            <span className="grid size-6 shrink-0 place-items-center rounded-full font-semibold text-sm zq-clr-background-accent zq-clr-content-accent">
              {index + 1}
            </span>
            <span>{text}</span>
          </li>
        ))}
      </ol>
      <Picture alt="How to import Anki decks into Kessaro" className="mt-3">
        <Stage hue="green">
          <Paper className="flex items-center gap-3 p-4 font-medium text-md">
            <Badge icon={BottomMenuFolderIcon} hue="blue" /> Spanish.apkg
            <UploadIcon size={22} className="ms-auto zq-clr-content-accent" />
          </Paper>
          <Paper className="flex flex-col gap-2.5 p-4 text-ui">
            <span>1,240 cards, with their history</span>
            <span className="h-1.5 overflow-hidden rounded-full zq-clr-background-tertiary">
              <span className="block h-full w-3/4 rounded-full bg-(--success)" />
            </span>
          </Paper>
        </Stage>
      </Picture>
    </div>
  );
}
