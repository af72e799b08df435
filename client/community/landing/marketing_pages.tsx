/*
 * Holds the wording of six landing pages and draws the one asked for. A caller names an audience,
 * MarketingPageSwitch looks up its entry in the table, and ExperimentPageSwitch gets the
 * experiment key with one ready element for each version. Both versions are the same MarketingPage
 * with other texts, so a trial compares a title and a sentence and nothing else. The table holds
 * plain English strings, which go through translate only while a page is drawn. No state is kept
 * here; the sole way out is the onBegin that the caller hands in.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { type ExperimentKey, ExperimentKeys } from "#client/settings/experiments/experiment_keys.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { LayersIcon, LinkV2Icon, NotesIcon, TextDocumentIcon } from "#client/ui/icons/icons.ts";
import { ExperimentPageSwitch } from "#client/ui/usage/experiment_views.tsx";
import { DownloadAppBlock, LandingFeatureItem, WhatIsKessaroHeading } from "./landing_blocks.tsx";

/**
 * The part of a page that differs between versions. Its fields have the names of MarketingPage's
 * props, because an entry is spread straight into that component: a field renamed here must be
 * renamed there too.
 */
interface MarketingText {
  title: string;
  sentence: string;
}

/**
 * One row of the table. The table is checked against this shape with satisfies and not annotated
 * with it, so a missing version is a type error while the table still keeps its own exact keys.
 */
interface MarketingAudience {
  experiment: ExperimentKey;
  a: MarketingText;
  b: MarketingText;
}

/** Everybody sees one of the two versions. The first tells what one gets, the second begins with what one suffers from. */
export const marketingAudiences = {
  phd: {
    experiment: ExperimentKeys.MarketingPhdPage,
    a: {
      title: "From the first paper to the thesis",
      sentence: "Read, connect what you have read, and find it again years later.",
    },
    b: {
      title: "You have read that before. Where?",
      sentence: "Every highlight keeps its page, and every page its place among your ideas.",
    },
  },
  law: {
    experiment: ExperimentKeys.MarketingLawPage,
    a: {
      title: "Know the cases, and the rule behind them",
      sentence: "Statutes, cases and definitions in one outline, asked again before you forget them.",
    },
    b: {
      title: "A thousand pages until the exam",
      sentence: "Keep up with a few minutes a day, and repeat only what doesn't sit yet.",
    },
  },
  medicine: {
    experiment: ExperimentKeys.MarketingMedicinePage,
    a: {
      title: "Thousands of facts, each on the right day",
      sentence: "One knowledge base from the first term to the last exam, and for the ward.",
    },
    b: {
      title: "Learned in spring, gone in autumn?",
      sentence: "What you write down comes back just before it fades.",
    },
  },
  engineering: {
    experiment: ExperimentKeys.MarketingEngineeringPage,
    a: {
      title: "Formulas, sketches and the reasons for them",
      sentence: "Notes with mathematics and drawings, each line ready to ask you.",
    },
    b: {
      title: "You can look it up. But can you use it?",
      sentence: "Practice the steps, not just the result.",
    },
  },
  computerScience: {
    experiment: ExperimentKeys.MarketingComputerPage,
    a: {
      title: "An outline that works like your mind",
      sentence: "Links both ways, queries, code and a key for everything.",
    },
    b: {
      title: "Stop searching for the same answer",
      sentence: "Write it down once, and have it at hand for good.",
    },
  },
  productivity: {
    experiment: ExperimentKeys.MarketingProductivityPage,
    a: {
      title: "For everything that you keep in mind",
      sentence: "Plans, meetings and ideas in one outline, connected to each other.",
    },
    b: {
      title: "Stop looking for your notes",
      sentence: "Write it down once, and find it again with three letters.",
    },
  },
} satisfies Record<string, MarketingAudience>;

interface MarketingPageProps {
  /**
   * One of the six keys, such as "phd" or "computerScience", and not any string, so the lookup in
   * the table can't miss. A new audience becomes allowed here as soon as it has its row.
   */
  audience: keyof typeof marketingAudiences;
  onBegin(): void;
}

/** The version that the visitor's trial says. */
export function MarketingPageSwitch({ audience, onBegin }: MarketingPageProps): ReactElement {
  // For "law" this gives ExperimentKeys.MarketingLawPage with "Know the cases, and the rule behind
  // them" as a and "A thousand pages until the exam" as b. Both elements are created below, but
  // creating a React element does not run its component, so that alone draws neither page.
  const { a, b, experiment } = marketingAudiences[audience];
  return (
    <ExperimentPageSwitch
      expKey={experiment}
      a={<MarketingPage {...a} onBegin={onBegin} />}
      b={<MarketingPage {...b} onBegin={onBegin} />}
    />
  );
}

export function MarketingPage({ onBegin, sentence, title }: MarketingText & { onBegin(): void }): ReactElement {
  return (
    <main className="@container h-full overflow-y-auto px-6">
      <div className="mx-auto flex max-w-[960px] flex-col gap-16 py-16">
        <header className="flex flex-col items-center text-center">
          <h1 className="max-w-[18ch] text-balance font-bold text-[40px] leading-[48px] tracking-[-0.02em]">
            {translate(title)}
          </h1>
          <p className="mt-4 max-w-[52ch] text-balance text-lg zq-clr-content-secondary">{translate(sentence)}</p>
          <Button kind="primary" size="large" className="mt-8" onClick={onBegin}>
            {translate("Begin")}
          </Button>
        </header>
        <section className="flex flex-col gap-10 rounded-lg zq-clr-background-secondary p-8 @3xl:flex-row">
          <div className="@3xl:w-1/3">
            <WhatIsKessaroHeading screenType="small" useHeadingTag />
          </div>
          <div className="grid flex-1 gap-x-8 gap-y-7 @xl:grid-cols-2">
            <LandingFeatureItem
              icon={NotesIcon}
              iconColor="blue"
              title={translate("Notes as outlines")}
              description={translate("Written as quickly as you think, without a mouse.")}
            />
            <LandingFeatureItem
              icon={LayersIcon}
              iconColor="purple"
              title={translate("Flashcards in them")}
              description={translate("Any line can ask you, on the day when it helps most.")}
            />
            <LandingFeatureItem
              icon={TextDocumentIcon}
              iconColor="orange"
              title={translate("Sources beside them")}
              description={translate("Highlights in a PDF become notes that lead back to their page.")}
            />
            <LandingFeatureItem
              icon={LinkV2Icon}
              iconColor="green"
              title={translate("All of it connected")}
              description={translate("Each note shows what leads to it.")}
            />
          </div>
        </section>
        <DownloadAppBlock />
      </div>
    </main>
  );
}
