/*
 * Collects samples of the landing components for the gallery, with fixed texts in place of real
 * content. The marketing pages are not listed by hand: they are derived from marketingAudiences,
 * so a new audience gets its samples without a change here.
 */
import type { GalleryPage } from "#client/ui/gallery/gallery_page.ts";
import { LayersIcon, NotesIcon } from "#client/ui/icons/icons.ts";
import { CompetitorPage } from "./competitor_page.tsx";
import { DownloadAppBlock, LandingFeatureItem, WhatIsKessaroHeading } from "./landing_blocks.tsx";
import { MarketingPage, marketingAudiences } from "./marketing_pages.tsx";

/**
 * Stands in where a page requires onBegin, so the buttons in the samples lead nowhere.
 */
const nothing = () => {};

export default {
  title: "Landing pages",
  samples: [
    {
      name: "A feature, on light and on dark",
      // darkMode changes the colours of the block but paints no ground. The second sample
      // therefore brings its own dark wrapper with a background, or light text would stand on a
      // light page.
      show: () => (
        <div className="grid grid-cols-2">
          <div className="p-6">
            <LandingFeatureItem
              icon={NotesIcon}
              iconColor="blue"
              title="Notes as outlines"
              description="Written as quickly as you think."
            />
          </div>
          <div className="dark rounded-md zq-clr-background-primary p-6">
            <LandingFeatureItem
              darkMode
              icon={LayersIcon}
              iconColor="purple"
              title="Flashcards in them"
              description="Any line can ask you."
            />
          </div>
        </div>
      ),
    },
    { name: "What it is, in a large window", show: () => <WhatIsKessaroHeading screenType="large" /> },
    { name: "The way to the phone", show: () => <DownloadAppBlock webSite="https://kessaro.example" /> },
    {
      name: "Comparison",
      // The rows show a tick on the left alone, on the right alone and on both sides, so the marks
      // can be compared in each column.
      show: () => (
        <CompetitorPage
          name="Paper"
          sentence="Paper is patient. It just never asks."
          rows={[
            { feature: "Works without power", here: false, there: true },
            { feature: "Finds a word in a second", here: true, there: false },
            { feature: "Asks again before you forget", here: true, there: false },
            { feature: "Takes drawings", here: true, there: true },
          ]}
          onBegin={nothing}
        />
      ),
    },
    ...Object.entries(marketingAudiences).flatMap(([audience, { a, b }]) =>
      [a, b].map((text, index) => ({
        name: `${audience}, version ${"AB"[index]}`,
        // Every audience yields two samples: index 0 picks "A" for text a, and index 1 picks "B"
        // for text b.
        show: () => <MarketingPage {...text} onBegin={nothing} />,
      })),
    ),
  ],
} satisfies GalleryPage;
