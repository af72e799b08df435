import type { Persona } from "../survey.ts";

export type OnboardingPageId =
  | "welcome"
  | "upload"
  | "noPdfSubject"
  | "samplePick"
  | "identity"
  | "achievement"
  | "details"
  | "name"
  | "referral"
  | "sessionIntro"
  | "volume"
  | "lesson"
  | "lessonLanguage"
  | "lessonDetail"
  | "closing"
  | "nextFeatures";

/** On which the order of the pages hangs. */
export interface OrderFacts {
  persona?: Persona;
  uploaded?: unknown;
  /** Of somebody without a PDF. Set, though empty, as soon as they have said so. */
  typedSubject?: string;
  skipDemo?: boolean;
  sampleId?: string;
  languageQuestion?: { after: OnboardingPageId };
  detailQuestion?: { after: OnboardingPageId };
}

const demoPages: ReadonlySet<OnboardingPageId> = new Set([
  "upload",
  "noPdfSubject",
  "samplePick",
  "sessionIntro",
  "volume",
]);

/** Whoever skips one of them skips the lesson too. */
export const isDemoPage = (page: OnboardingPageId): boolean => demoPages.has(page);

/** `demoFirst`: a lesson on an example comes before one's own PDF, which is the last page then. */
export function onboardingPageOrder(facts: OrderFacts, demoFirst: boolean): OnboardingPageId[] {
  const { persona, sampleId, skipDemo = false, typedSubject, uploaded } = facts;
  const achievement: OnboardingPageId[] = persona === "student" ? ["achievement"] : [];
  const lesson: OnboardingPageId[] = skipDemo ? [] : ["sessionIntro", "volume", "lesson"];
  if (demoFirst) {
    const sample: OnboardingPageId[] = skipDemo ? [] : ["samplePick"];
    const survey: OnboardingPageId[] = ["identity", ...achievement, "details", "name", "referral"];
    return ["welcome", ...survey, ...sample, ...lesson, "closing", "nextFeatures", "upload"];
  }
  const hasOnlySubject = !uploaded && typedSubject !== undefined;
  const order: OnboardingPageId[] = ["welcome", "upload"];
  if (hasOnlySubject && !skipDemo) order.push("noPdfSubject", "samplePick");
  order.push("identity", ...achievement);
  if (!hasOnlySubject) order.push("details");
  order.push("name", "referral", ...lesson, "closing", "nextFeatures");

  if (sampleId || skipDemo) return order;
  const { detailQuestion, languageQuestion } = facts;
  if (hasOwnPage(languageQuestion)) insertAfter(order, languageQuestion.after, "lessonLanguage");
  if (hasOwnPage(detailQuestion)) {
    const isSamePlace = hasOwnPage(languageQuestion) && languageQuestion.after === detailQuestion.after;
    insertAfter(order, isSamePlace ? "lessonLanguage" : detailQuestion.after, "lessonDetail");
  }
  return order;
}

/** Right before the lesson, the page that is there anyway asks it. */
const hasOwnPage = (question: { after: OnboardingPageId } | undefined): question is { after: OnboardingPageId } =>
  question !== undefined && question.after !== "sessionIntro";

function insertAfter(order: OnboardingPageId[], before: OnboardingPageId, page: OnboardingPageId): void {
  const place = order.indexOf(before);
  order.splice(place === -1 ? order.indexOf("sessionIntro") : place + 1, 0, page);
}
