import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { service } from "#libs/shared/service.ts";

/** Where somebody goes on after a quiz. What is missing is not offered. */
export const studyPlaces = service<{
  /** `focusedTopics`: only what was got wrong. */
  openSummary?(sourceId: string, section: LearnPdfSection, focusedTopics?: readonly string[]): void;
  /** The sections of the source, beside it. */
  openSections?(sourceId: string): void;
}>("studyPlaces", {});
