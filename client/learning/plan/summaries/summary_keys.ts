import { type LearnPdfSection, startWordOffsetOfSection } from "#client/records/learning_source.ts";
import { decodeUri } from "#libs/shared/decode_uri.ts";
import { normalizeHeaderKey } from "../outline/outline_lines.ts";
import { isWholeScopeSectionId } from "../state/plan_sections.ts";

/*
 * A summary has a key that says which section of which source it is about, and which topics were chosen: "v2|<source>|w120.3,4|i:0,2".
 * It names headings by number, so a plan that is made anew keeps what it can. On screen it stands in a pane of its source, whose
 * slug is the rest of the key in letters, digits and hyphens: "w120-3-4-i0-2".
 */

export interface LearnSummaryPageKey {
  zibId: string;
  /** In words of the source. */
  startWordOffset?: number;
  includedH1Sections: number[];
  /** Places among the headers of the section. */
  focusedTopicHeaderIndices: number[];
  /** As older keys name them. */
  focusedTopics: string[];
  /** Instead of headings: all sections, or those of a chapter. */
  wholeLectureSectionId?: string;
}

export function buildLearnSummaryPageKey(
  zibId: string,
  { sectionId, includedH1Sections, headers }: Pick<LearnPdfSection, "sectionId" | "includedH1Sections" | "headers">,
  focusedTopics: readonly string[] = [],
): string {
  const start = startWordOffsetOfSection(sectionId);
  const headings = `${start === undefined ? "" : `w${start}.`}${includedH1Sections.join(",")}`;
  const selector = isWholeScopeSectionId(sectionId) ? sectionId : headings;
  const chosen = new Set(focusedTopics.map(normalizeHeaderKey));
  const indices = headers.flatMap((header, i) => (chosen.has(normalizeHeaderKey(header)) ? i : []));
  const focus = indices.length > 0 ? `i:${indices.join(",")}` : "";
  return ["v2", encodeURIComponent(zibId), encodeURIComponent(selector), focus].join("|");
}

export function parseLearnSummaryPageKey(key: string): LearnSummaryPageKey | undefined {
  const parts = key.split("|");
  if (parts.length < 3 || parts[0] !== "v2") return undefined;
  const [, zibId, selector, focus = ""] = parts.map(decodeUri) as [string, string, string, string?];
  const [, start, headings = selector] = /^w(\d*)\.(.*)$/.exec(selector) ?? [];
  const isWhole = isWholeScopeSectionId(selector);
  const indices = /^i:([\d,]*)$/.exec(focus)?.[1];
  return {
    zibId,
    ...(start && { startWordOffset: Number(start) }),
    includedH1Sections: isWhole ? [] : numbersIn(headings),
    focusedTopicHeaderIndices: numbersIn(indices ?? ""),
    focusedTopics: focus && indices === undefined ? focus.split("\u0001") : [],
    ...(isWhole && { wholeLectureSectionId: selector }),
  };
}

const numbersIn = (text: string) => (text.match(/\d+/g) ?? []).map(Number);

export function paneOfSummary(key: string): { zibId: string; slug: string } {
  const { zibId = "", ...parsed } = parseLearnSummaryPageKey(key) ?? ({} as Partial<LearnSummaryPageKey>);
  const { startWordOffset: start, includedH1Sections = [], focusedTopicHeaderIndices = [] } = parsed;
  const section = [...(start === undefined ? [] : [`w${start}`]), ...includedH1Sections].join("-");
  const focus = focusedTopicHeaderIndices.length > 0 ? `i${focusedTopicHeaderIndices.join("-")}` : "";
  return { zibId, slug: [parsed.wholeLectureSectionId ?? section, focus].filter(Boolean).join("-") };
}

/** Nothing for a slug that names no section. */
export function summaryKeyOfPane(zibId: string, slug: string): string | undefined {
  const [, selector, start, headings = "", focus] =
    /^(all\d*|(?:w(\d+)-?)?([\d-]*?))(?:-?i(\d+(?:-\d+)*))?$/.exec(slug) ?? [];
  if (!selector) return undefined;
  const section = `${start === undefined ? "" : `w${start}.`}${headings.replaceAll("-", ",")}`;
  const selected = isWholeScopeSectionId(selector) ? selector : section;
  const chosen = focus ? `i:${focus.replaceAll("-", ",")}` : "";
  return ["v2", encodeURIComponent(zibId), encodeURIComponent(selected), chosen].join("|");
}
