/*
 * Decides which AI insights a card can have, builds the prompts for them and reads the replies.
 * The flow starts from InsightTexts: offeredInsightSections filters by what the texts allow,
 * chooseInsightSections lets a model rank those, and promptOfInsight gives the prompt for a
 * section. The reading functions take raw output, some of it possibly incomplete, and return
 * something showable or empty. Images and card problems have request functions of their own.
 */
import { getPromptBucketForLessonSource, isMcatLessonSource } from "#client/ai_calls/calls/ai_call.ts";
import { runAIDecisionCallAsync } from "#client/ai_calls/calls/decisions.ts";
import { getImagesForText } from "#client/ai_calls/calls/image_lookup.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import type { PromptCall } from "#client/ai_calls/calls/prompt_runner.ts";
import { type CardProblem, checkCardsCorrectness } from "#client/ai_calls/grading/check_cards.ts";
import { parsePartialJson } from "#client/ai_calls/replies/partial_json.ts";
import { dayTitle } from "#client/model/daily/day_title.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type ImageElement, RichTextElementKind } from "#client/records/rich_text.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";

/** What an AI is told of the card. */
export interface InsightTexts {
  question: string;
  answer: string;
  /** The lines above it, from the top down. */
  ancestors: readonly string[];
  /** Of a list: the first letters of its items. */
  acronym?: string;
}

/**
 * The order is kept by offeredInsightSections, and it also settles ties when sections are ranked.
 * The InsightSection type is derived from this list.
 */
const insightSections = [
  "Explanation",
  "Why True",
  "Broader Context",
  "Historical Timeline",
  "Etymology",
  "Mnemonic Acronym",
  "Near Misses",
  "Image",
] as const;
export type InsightSection = (typeof insightSections)[number];

/** Those that need no answer. */
const aboutQuestion: ReadonlySet<InsightSection> = new Set(["Historical Timeline", "Near Misses"]);

/** Nothing is asked about sides that are only pictures. Reactive. */
export const offeredInsightSections = ({ acronym, answer, question }: InsightTexts): readonly InsightSection[] =>
  insightSections.filter((each) => {
    // Depends on the feature setting alone, so it can be offered even for a card without words.
    if (each === "Explanation") return enableAIFeatures(AiFeature.FlashcardInsightsExplanation);
    // An empty acronym counts as none, as for a list where no item begins with a letter.
    if (each === "Mnemonic Acronym") return !!acronym;
    // Image is offered whatever the texts are. The others need a question, and an answer too
    // unless they are in aboutQuestion.
    return each === "Image" || (!!question && (!!answer || aboutQuestion.has(each)));
  });

export function titleOfInsight(section: InsightSection): string {
  return {
    Explanation: translate("Explanation"),
    "Why True": translate("Why True"),
    "Broader Context": translate("Broader Context"),
    "Historical Timeline": translate("Historical Timeline"),
    Etymology: translate("Etymology"),
    "Mnemonic Acronym": translate("Mnemonic Acronym"),
    "Near Misses": translate("Near Misses"),
    Image: translate("Image"),
  }[section];
}

type Prompt = Pick<PromptCall, "args" | "modelType" | "promptName" | "promptVersion">;

/**
 * Each branch pairs a prompt name and version with the argument names that go with it, so the
 * three should be changed together. Broader Context has no test of its own and is what remains at
 * the end; a section added to the list without a branch here would end up with that prompt.
 */
export function promptOfInsight(
  section: Exclude<InsightSection, "Image">,
  texts: InsightTexts,
  /** A card of the curriculum for this exam. */
  isForMcat: boolean,
): Prompt {
  const { answer, question } = texts;
  const languageSpec = getLanguageSpecForConfiguredUserDataStoreLanguage();
  if (section === "Explanation") {
    const args = { flashcard: flashcardOf(texts), languageSpec, ancestors: ancestorsOf(texts) };
    return { promptName: "flashcard_insight_explanation", promptVersion: 1, args };
  }
  const context = ancestorsOf(texts);
  if (section === "Historical Timeline") {
    const args = { flashcardHierarchy: hierarchyOf(texts), languageSpec };
    return { promptName: "back_of_card_timeline", promptVersion: 2, args };
  }
  if (section === "Etymology") {
    const args = { questionText: question, answerText: answer, context, languageSpec };
    return { promptName: "explain_term_origin", promptVersion: 1, args };
  }
  const args = { context, question, answer, languageSpec };
  if (section === "Mnemonic Acronym") {
    const { acronym = "" } = texts;
    return {
      promptName: "back_of_card_mnemonic_acronym",
      promptVersion: 1,
      args: { acronym, context, question, languageSpec },
    };
  }
  if (section === "Why True") {
    return isForMcat
      ? { promptName: "back_of_card_explain_why_true_mcat", promptVersion: 2, args }
      : { promptName: "back_of_card_explain_why_true", promptVersion: 1, args };
  }
  if (section === "Near Misses") {
    return { promptName: "back_of_card_near_misses", promptVersion: 1, args, modelType: "advanced" };
  }
  return { promptName: "back_of_card_explain_broader_context", promptVersion: 1, args };
}

/** Without what only marks places in it. Nothing when there is nothing to say. */
export function textOfInsight(output: string): string {
  // The closing tag may not have arrived yet, so a marker also matches up to the end of the text:
  // "Old city <key_concept>cap" becomes "Old city".
  const text = output.replace(/<key_concept>[\s\S]*?(<\/key_concept>|$)/g, "").trim();
  return text.toUpperCase() === "NONE" ? "" : text;
}

export interface TimelineEvent {
  /** As the model writes it: "1831", "ca. 44 BC". */
  when: string;
  text: string;
}

/** Those that are whole, while more of them come. */
export function readTimeline(output: string): TimelineEvent[] {
  // Partial parsing lets finished events show before the array is closed. Output that isn't a
  // list, such as "NONE", gives no events.
  const events = parsePartialJson(output);
  if (!Array.isArray(events)) return [];
  return events.flatMap((event) => {
    // An entry can be null, and destructuring null would throw.
    const { text, when } = event ?? {};
    if (typeof text !== "string" || !text.trim()) return [];
    // An event without a usable date is kept with an empty one; a numeric year such as 1831
    // becomes "1831".
    return [{ text, when: typeof when === "string" || typeof when === "number" ? String(when) : "" }];
  });
}

/**
 * Matches three forms: 1783-09-03, July 4, 1776 and 4 July 1776. A bare year or "44 BC" doesn't
 * match and so is never reformatted.
 */
const WHOLE_DAY = /\b(?:\d{4}-\d{2}-\d{2}|[A-Z][a-z]+ \d{1,2}, \d{4}|\d{1,2} [A-Z][a-z]+ \d{4})\b/g;

/** Whole days as the person writes them. Years and everything less certain stay as the model has put them. */
export const dayOfEvent = (when: string, format: string): string =>
  when.replace(WHOLE_DAY, (day) => {
    // JavaScript reads a bare 1783-09-03 as midnight UTC, which is still the day before in time
    // zones west of it. Adding the time makes it local, as the other two forms already are.
    const time = new Date(day.includes("-") ? `${day}T00:00` : day);
    // The pattern checks shape, not sense: 1831-13-01 matches but is no date, so it stays as
    // written.
    return Number.isNaN(time.getTime()) ? day : dayTitle(time, format);
  });

/** Items that don't begin with a letter have none. */
export const acronymOf = (items: readonly string[]): string =>
  items.map((item) => /^\p{L}/u.exec(item)?.[0] ?? "").join("");

const MOST_MNEMONICS = 3;

/** Models miscount: only sentences whose words begin with these letters help. */
export function readAcronymSentences(output: string, acronym: string): string {
  // Takes the first letter anywhere in a word, so “rain” in quotes gives r. A word without
  // letters, such as a lone dash, adds nothing.
  const initialsOf = (line: string) => line.split(/\s+/).map((word) => /\p{L}/u.exec(word)?.[0] ?? "");
  // Bullets are stripped before the comparison and put back at the end, so lines with and without
  // one come out alike. Case is ignored. The limit is applied after the filter, so sentences that
  // don't fit take no place.
  return output
    .split("\n")
    .map((line) => line.replace(/^\s*\*\s*/, ""))
    .filter((line) => initialsOf(line).join("").toLowerCase() === acronym.toLowerCase())
    .slice(0, MOST_MNEMONICS)
    .map((line) => `* ${line}`)
    .join("\n");
}

/** The one that fits best, then others that were found. None when none fits. */
export async function findInsightImages(
  { answer, question }: InsightTexts,
  about: ZibObject,
  signal: AbortSignal,
): Promise<ImageElement[]> {
  const request = { text: `${question}\n${answer}`, kind: "fast", question, answer };
  const found = await getImagesForText(request, { feature: AiFeature.FlashcardInsightsCore, about: [about], signal });
  // Adds the element kind that makes a found image an ImageElement; the order of the results is
  // kept.
  return found.map((image) => ({ ...image, i: RichTextElementKind.IMAGE }));
}

/** What is wrong with the card, if anything. */
export async function findCardProblem(
  { answer, question, ...texts }: InsightTexts,
  about: ZibObject,
  signal: AbortSignal,
): Promise<CardProblem | undefined> {
  const options = { aiArea: "FlashcardInsights", signal } as const;
  // One card is sent, so its problem, if there is one, is found under index 0.
  return (await checkCardsCorrectness([{ question, answer }], ancestorsOf(texts), [about], options)).get(0);
}

const MOST_CHOSEN = 2;

/** The two that an AI finds most useful for this card. */
export async function chooseInsightSections(
  texts: InsightTexts,
  about: ZibObject,
  signal: AbortSignal,
): Promise<InsightSection[]> {
  // For an MCAT lesson source, Explanation and Image are kept out of the choice; other cards can
  // get any section offered.
  const isChoosable = (section: InsightSection) =>
    !isMcatLessonSource(about) || (section !== "Explanation" && section !== "Image");
  // offeredInsightSections reads reactive state, and here it is wanted once, without making a
  // surrounding computation depend on it.
  const availableSections = Tracker.nonreactive(() => offeredInsightSections(texts)).filter(isChoosable);
  // isListCard tests for undefined, not for emptiness: a list whose items give no letters is still
  // a list, although the acronym section isn't offered for it.
  const { answers } = await runAIDecisionCallAsync({
    promptName: "flashcard_insight_sections",
    feature: AiFeature.FlashcardInsightsCore,
    args: { flashcardHierarchy: hierarchyOf(texts), isListCard: texts.acronym !== undefined, availableSections },
    about: [about],
    bucket: getPromptBucketForLessonSource(about),
    signal,
  });
  // A section that the model left unrated is dropped rather than counted as 0, so fewer than two
  // may come back, or none.
  const rated = availableSections.flatMap((section) => {
    const probability = answers[section]?.noul;
    return probability === undefined ? [] : { section, probability };
  });
  // Ratings of 0.2, 0.9 and 0.5 give the second and the third section, in that order. Sorting in
  // place is harmless, as flatMap made a new array.
  return rated
    .sort((a, b) => b.probability - a.probability)
    .slice(0, MOST_CHOSEN)
    .map(({ section }) => section);
}

export const flashcardOf = ({ answer, question }: InsightTexts) => `Question: ${question}\nAnswer: ${answer}`;

/**
 * Without ancestors the first part is an empty string; filtering it out avoids blank lines at the
 * top of the prompt.
 */
const hierarchyOf = (texts: InsightTexts) => [ancestorsOf(texts), flashcardOf(texts)].filter(Boolean).join("\n\n");

const LONGEST_ANCESTOR = 800;
const LONGEST_ANCESTORS = 8000;

/** Those that are nearest count most. */
function ancestorsOf({ ancestors }: Pick<InsightTexts, "ancestors">): string {
  const lines: string[] = [];
  let length = 0;
  // Goes from the nearest line upwards, so the far ones are lost when space runs out; unshift
  // restores the order from the top down.
  for (const ancestor of ancestors.toReversed()) {
    const line = ancestor.slice(0, LONGEST_ANCESTOR);
    length += line.length;
    // The line that would pass the limit is left out whole, and nothing above it is tried. With
    // twelve ancestors of 1000 characters, each is cut to 800; ten make exactly 8000 and stay, and
    // the eleventh ends the loop. Line breaks are not counted.
    if (length > LONGEST_ANCESTORS) break;
    lines.unshift(line);
  }
  return lines.length > 0 ? `ANCESTORS:\n${lines.join("\n")}` : "";
}
