import { translate } from "#client/runtime/translate.ts";

export interface CourseScopeCategory {
  id: string;
  label: string;
  /** What the check of later questions gets as the rule. */
  description: string;
}

/** What courses often leave out. The ids are stored, and the backend knows them. */
export const courseScopeCategories = (): readonly CourseScopeCategory[] => [
  { id: "examples", label: translate("Single examples"), description: "Questions that ask for one specific example" },
  {
    id: "fullLists",
    label: translate("Complete lists"),
    description: "Questions that ask for a complete list by heart",
  },
  { id: "numbers", label: translate("Exact numbers"), description: "Questions that ask for exact numbers or values" },
  { id: "dates", label: translate("Dates and years"), description: "Questions that ask for dates or years" },
  {
    id: "names",
    label: translate("Names of people"),
    description: "Questions that ask who discovered or wrote something",
  },
  {
    id: "history",
    label: translate("History of the subject"),
    description: "Questions about the history of the subject",
  },
  {
    id: "derivations",
    label: translate("Derivations and proofs"),
    description: "Questions that ask to derive or prove something",
  },
  {
    id: "methods",
    label: translate("Methods of experiments"),
    description: "Questions about how an experiment was carried out",
  },
];

/** A question about the core of a subject is not left out because of what it is about. */
const neverCore = new Set(["history", "names", "dates", "methods"]);
const MOST_OFFERED = 4;

/** The best first. `answers`: how probable each of them is. */
export function categoriesToOffer(answers: Readonly<Record<string, { noul?: number }>>): string[] {
  const probability = (id: string) => answers[id]?.noul ?? 0;
  const isCore = probability("core") >= 0.7;
  const prefersExamples = probability("examples") > probability("fullLists");
  return courseScopeCategories()
    .map(({ id }) => id)
    .filter((id) => probability(id) >= 0.5)
    .filter((id) => !(id === "fullLists" && prefersExamples) && !(isCore && neverCore.has(id)))
    .sort((one, other) => probability(other) - probability(one))
    .slice(0, MOST_OFFERED);
}
