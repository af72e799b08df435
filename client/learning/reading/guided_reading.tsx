/*
 * Leads somebody through the pages of one PDF section. Which section that is stands in a session
 * setting: starting fills it, other views ask it by source, and the button back to all sections
 * sets it to null. The panel shows the pages as thumbnails, opens the chosen one in the reader
 * beside it, and offers the cards of the section below.
 */
import { type ReactElement, useState } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { translate } from "#client/runtime/translate.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { createNestedSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ChevronLeftIcon } from "#client/ui/icons/icons.ts";
import { sourceReading } from "../needs.ts";
import { PageThumbnails } from "../plan/source_text/page_thumbnails.tsx";
import { AfterReading } from "./summary/after_reading.tsx";

/** The section of the source whose pages somebody reads. Reactive. */
export function sectionBeingRead(sourceId: string): string | undefined {
  // With no reading under way the setting is null and the answer undefined. The same holds for a
  // source that is not among those to read.
  const reading = FastSession.guidedReading.get();
  return reading?.sourcesToRead.some(({ sourceZibId }) => sourceZibId === sourceId)
    ? reading.learnPdfSectionId
    : undefined;
}

/** The reader of the PDF leaves the other pages out until they are asked for. */
export function beginGuidedReading(sourceId: string, { sectionId, pageNumbers = [] }: LearnPdfSection): void {
  // Replaces a reading already under way. A section without page numbers is stored with an empty
  // list.
  FastSession.guidedReading.set({
    learnPdfSectionId: sectionId,
    sourcesToRead: [{ sourceZibId: sourceId, pages: pageNumbers }],
  });
}

/** Lessons keep theirs there too. */
const preferences = createNestedSetting<unknown>({
  key: "interactiveLearnPreferences",
  syncType: SettingSyncType.Sync,
});
/**
 * Encoding turns each colon into %3A. Reading and writing must both use this constant, or a
 * dismissed introduction would come back.
 */
const DISMISSED_KEY = encodeURIComponent("preferences:introductionDismissed:guided");

/**
 * `canUseAi` decides only whether new cards may be written. Cards that the section has already can
 * be practised without it.
 */
interface GuidedReadingProps {
  source: ZibObject;
  section: LearnPdfSection;
  canUseAi: boolean;
  /** With the cards of the section, and what follows them. */
  onPractise(): Promise<unknown>;
}

/** Beside a PDF: the pages of one section, and what follows when they are read. */
export function GuidedReading({ canUseAi, onPractise, section, source }: GuidedReadingProps): ReactElement {
  const { flashcardsDocZibId, keyTopics, pageNumbers = [], title } = section;
  // Undefined for a section without pages, and then no thumbnail is marked.
  const [current, setCurrent] = useState(pageNumbers[0]);
  // Kept as the text "true". Anything else, also a value not yet set, shows the introduction.
  const isIntroduced = useReactive(() => preferences.getNested(DISMISSED_KEY) === "true", [], "guidedIntroduction");
  // The mark moves to the page at once and does not wait for the reader to get there.
  const open = (page: number) => {
    setCurrent(page);
    void sourceReading().openAtPage(source, page);
  };
  return (
    <div className="@container/summary h-full overflow-y-auto px-6 pt-4 pb-12">
      <Button
        kind="quiet"
        size="small"
        isInLine
        className="mb-2"
        startEnhancer={ChevronLeftIcon}
        onClick={() => FastSession.guidedReading.set(null)}
      >
        {translate("All sections")}
      </Button>
      <h2 className="mb-3 font-semibold text-lg">{title}</h2>
      {!isIntroduced && (
        <div className="mb-4 flex flex-col items-start gap-2 rounded-md p-3 text-ui zq-clr-background-secondary">
          {translate("Read these pages first. Then practice what they say with flashcards.")}
          <Button size="small" onClick={() => void preferences.setNested(DISMISSED_KEY, "true")}>
            {translate("Got it")}
          </Button>
        </div>
      )}
      <PageThumbnails
        source={source}
        pages={pageNumbers}
        title={translate("Pages to read")}
        isCurrent={(page) => page === current}
        onOpen={open}
      />
      <AfterReading keyTopics={keyTopics} onFlashcards={canUseAi || flashcardsDocZibId ? onPractise : undefined} />
    </div>
  );
}
