import { type LearnPdfSection, notBegun } from "#client/records/learning_source.ts";
import {
  buildH1SectionMap,
  buildH1SourceZibIdsMap,
  countBulletsInOutline,
  extractH1TitlesFromNumberedOutline,
  extractHeadersFromOutlineText,
  filterOutlineToImportantInfo,
  filterOutlineToImportantInfoWithPages,
  mapPageNumbersToFilteredH1Sections,
  numberH1SectionsInOutline,
  stripLearnPdfSourceBulletNumberAnnotationsFromOutline,
  stripPagesBulletsFromOutline,
} from "../outline/numbered_outline.ts";
import { isH1 } from "../outline/outline_lines.ts";

/** A section grows by whole headings until it has about so many bullets. */
const BULLETS_OF_A_SECTION = 25;
const MOST_BULLETS = 32;

export interface OutlineToCut {
  /** As the model wrote it, with lines that name pages. */
  outline: string;
  /** Of the source, for what stands below no heading. */
  title: string;
  /** The bullets that matter, by their number. */
  keptBullets: ReadonlySet<number>;
  /** For the first heading. Summaries are found by these numbers: each run goes on where the last one ended. */
  firstH1Number: number;
  /** Where the run begins in the words of the source. */
  startWord: number;
  chapterIndex?: number;
  /** Of typed notes: the outline cites their lines by these numbers. */
  zibIdsByBulletNumber?: ReadonlyMap<number, readonly string[]>;
}

/** Sections in the order of the source. Their ids are new each time: two plans of one source must not mix. */
export function cutIntoSections(
  { outline, title, keptBullets, firstH1Number, startWord, chapterIndex, zibIdsByBulletNumber }: OutlineToCut,
  now: number,
  runId = newRunId(now),
): LearnPdfSection[] {
  const withHeading = withFirstHeading(outline, title);
  const { outlineWithoutPages, rawH1Titles, pageNumbersByRawH1Index } = stripPagesBulletsFromOutline(withHeading);
  const numbered = numberH1SectionsInOutline(
    filterOutlineToImportantInfo(outlineWithoutPages, keptBullets),
    firstH1Number,
  );
  const withPages = numberH1SectionsInOutline(
    filterOutlineToImportantInfoWithPages(withHeading, keptBullets),
    firstH1Number,
  );
  const pagesByH1 = mapPageNumbersToFilteredH1Sections(
    rawH1Titles,
    pageNumbersByRawH1Index,
    extractH1TitlesFromNumberedOutline(numbered),
    firstH1Number,
  );
  const zibIdsByH1 = zibIdsByBulletNumber && buildH1SourceZibIdsMap(withPages, zibIdsByBulletNumber);
  // Elsewhere a number in brackets belongs to the text.
  const withoutCitations = zibIdsByH1 ? stripLearnPdfSourceBulletNumberAnnotationsFromOutline : (text: string) => text;
  const linesWithPages = buildH1SectionMap(withoutCitations(withPages));

  const groups: { h1: number; lines: string[] }[][] = [];
  let count = MOST_BULLETS;
  for (const [h1, lines] of buildH1SectionMap(withoutCitations(numbered))) {
    const bullets = countBulletsInOutline(lines.join("\n"));
    if (count >= BULLETS_OF_A_SECTION || count + bullets > MOST_BULLETS) {
      groups.push([]);
      count = 0;
    }
    groups.at(-1)!.push({ h1, lines });
    count += bullets;
  }
  return groups.map((group, index) => {
    const outlineText = group.flatMap(({ lines }) => lines);
    const includedH1Sections = group.map(({ h1 }) => h1);
    return {
      sectionId: sectionIdOf(startWord, runId, index),
      title: titleOf(extractHeadersFromOutlineText(outlineText.filter(isH1))),
      includedH1Sections,
      outlineText,
      outlineTextWithPages: includedH1Sections.flatMap((h1) => linesWithPages.get(h1) ?? []),
      headers: extractHeadersFromOutlineText(outlineText),
      pageNumbers: [...new Set(includedH1Sections.flatMap((h1) => pagesByH1.get(h1) ?? []))].sort((a, b) => a - b),
      chapterIndex,
      ...(zibIdsByH1 && { sourceZibIds: [...new Set(includedH1Sections.flatMap((h1) => zibIdsByH1.get(h1) ?? []))] }),
      progress: notBegun,
      generatedAt: now,
    };
  });
}

/** Of the sections that one run makes. */
export const newRunId = (now: number): string => `${now.toString(36)}${Math.random().toString(36).slice(2, 6)}`;
export const sectionIdOf = (startWord: number, runId: string, index: number): string =>
  `${startWord}-${runId}-${index + 1}`;

const LONGEST_TITLE = 60;

/** Of its first headings, as many as a line holds. */
function titleOf([first = "", ...others]: readonly string[]): string {
  let title = first;
  for (const other of others) {
    if (`${title}, ${other}`.length > LONGEST_TITLE) return title;
    title = `${title}, ${other}`;
  }
  return title;
}

/** Everything has to stand below a heading of the first level, or it would be in no section. */
function withFirstHeading(outline: string, title: string): string {
  const hasH1 = outline.split("\n").some(isH1);
  const raised = hasH1 ? outline.trimStart() : outline.trimStart().replace(/^#(?=#)/gm, "");
  return isH1(raised) ? raised : `# ${title}\n${raised}`;
}
