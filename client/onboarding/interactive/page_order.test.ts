/*
 * Pins down the page order for typical sets of answers. Each case runs through
 * `onboardingPageOrder`, and the result is joined with spaces, so one string compares both which
 * pages are there and their order.
 */
import { expect, test } from "vitest";
import { type OrderFacts, onboardingPageOrder } from "./page_order.ts";

const uploaded = { pdfId: "pdf" };
/**
 * Each tuple holds the test name, the facts, `demoFirst` and the expected pages. In the second
 * case `lessonLanguage` goes in after `upload` at place 2, and `lessonDetail` then follows it at
 * place 3. In the fourth, the empty `typedSubject` still counts as having no PDF, which is why
 * `details` is missing.
 */
const cases: [string, OrderFacts, boolean, string][] = [
  [
    "a student without a PDF is asked for a subject, and for no details of it",
    { persona: "student", typedSubject: "Cells" },
    false,
    "welcome upload noPdfSubject samplePick identity achievement name referral sessionIntro volume lesson closing nextFeatures",
  ],
  [
    "both questions about a PDF follow it, the language first",
    { uploaded, languageQuestion: { after: "upload" }, detailQuestion: { after: "upload" } },
    false,
    "welcome upload lessonLanguage lessonDetail identity details name referral sessionIntro volume lesson closing nextFeatures",
  ],
  [
    "a question whose page is gone comes before the lesson, one right before the lesson has no page",
    { uploaded, languageQuestion: { after: "achievement" }, detailQuestion: { after: "sessionIntro" } },
    false,
    "welcome upload identity details name referral lessonLanguage sessionIntro volume lesson closing nextFeatures",
  ],
  [
    "without the lesson nothing is asked about it",
    { typedSubject: "", skipDemo: true, languageQuestion: { after: "upload" } },
    false,
    "welcome upload identity name referral closing nextFeatures",
  ],
  [
    "the lesson first: the PDF comes last, and nothing is asked about it",
    { uploaded, persona: "student", languageQuestion: { after: "upload" } },
    true,
    "welcome identity achievement details name referral samplePick sessionIntro volume lesson closing nextFeatures upload",
  ],
];

test.each(cases)("%s", (_, facts, demoFirst, pages) => {
  expect(onboardingPageOrder(facts, demoFirst).join(" ")).toBe(pages);
});
