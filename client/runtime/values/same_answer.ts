import { numberSigns } from "./number_signs.ts";
import { foldLetters, foldTypedSigns } from "./remove_diacritics.ts";

/**
 * Whether somebody has typed what stands on a card. Letters and digits must be the same, and no sign may contradict another. A sign
 * that only one side has may be missing beside a word, but not beside numbers and short symbols: "T cell" is "T-cell", "15" isn't "1.5".
 */
export function isSameAnswer(correct: string, typed: string): boolean {
  if (hasOtherPrefix(correct, typed)) return false;
  // Only beside these letters are "mu" and "ohm" their names, and no syllables or words.
  const both = (correct + typed).normalize();
  const [hasMu, hasOhm] = [/μ/iu.test(both), both.includes("Ω")];
  const formOf = (text: string) => {
    const withMu = hasMu ? text.replace(/(?<!\p{L})mu(?!\p{L})/giu, "μ") : text;
    return plainForm(hasOhm ? withMu.replace(/ohm(?:['’]?s)?(?!\p{L})/giu, "Ω") : withMu);
  };
  const given = formOf(typed);
  const texts = [correct, correct.replace(ornaments, ""), withPlainFormulas(correct)].flatMap((text) => [
    text,
    text.replace(addition, ""),
  ]);
  return given !== "" && texts.some((text) => agree(formOf(text), given));
}

/** "1 MΩ" isn't "1 mΩ", but "5 ML" can only be "5 mL". Who types nothing but small letters means any. */
export function hasOtherPrefix(correct: string, typed: string): boolean {
  const [wanted, given] = [correct, typed].map((text) => megaOrMilli.exec(text.normalize())?.[0]);
  return wanted !== undefined && given !== undefined && wanted !== given;
}

const megaOrMilli = /(?<=\d\s*)(?:[mM](?=[AFHJNPVWΩ]|Ohm)|M(?=ohm))/u;

/** "perro 🐶" and "Aspirin®" */
const ornaments = /[©®™]|\p{Emoji_Presentation}|\u200d|[^\d#*]\ufe0f/gu;

/** "ATP (adenosine triphosphate)", but "iron (III)" isn't "iron". */
const addition = /(?<=\S)(?:\s+\(|（)(?![ivx]+[)）])[^()（）]{2,}[)）]\s*$/i;

/** What people see of a formula, of which there is the source here. Other commands stay: a backslash may stand in a path. */
function withPlainFormulas(text: string): string {
  return text
    .replace(/\\(?:text|mathrm)\{([^{}]*)\}/g, "$1")
    .replace(/\\([a-z]+)/gi, plainCommand)
    .replace(/(?<=sqrt |[_^])\{([^{}]*)\}/g, "$1")
    .replace(/\\[dt]?frac\{([^{}]*)\}\{([^{}]*)\}/g, "$1/$2");
}

function plainCommand(command: string, written: string): string {
  const name = written.replace(/^var/, "").toLowerCase();
  const isSaid = typedSigns.has(name) || namesInFormulas.has(name);
  return signsInFormulas.get(written) ?? (isSaid ? ` ${name} ` : command);
}

const signsInFormulas = new Map(Object.entries({ cdot: "*", times: "*", pm: "±", leq: "≤", geq: "≥" }));

/** Beside those of Greek letters that are read below. */
const namesInFormulas: ReadonlySet<string> = new Set(["cos", "ln", "log", "mu", "pi", "sin", "tan"]);

function agree(one: string, other: string): boolean {
  const [pieces, others] = [one, other].map((form) => form.split(/([\p{L}\p{M}\p{N}])/u));
  return pieces!.length === others!.length && pieces!.every((piece, i) => agreeInSigns(piece, others![i]!));
}

function agreeInSigns(one: string, other: string): boolean {
  const [all, allOthers] = [one, other].map((signs) => signs.replaceAll("·", ""));
  const [needed, neededOthers] = [one, other].map((signs) => signs.replace(/.·/gu, ""));
  return all === allOthers || all === neededOthers || needed === allOthers;
}

/** As a plain keyboard writes it, without what makes no difference. A "·" stands behind each sign that may be missing. */
function plainForm(text: string): string {
  const signs = withTypedSigns(text);
  if (!/[\p{L}\p{N}]/u.test(signs)) return signs.replace(/\s+/g, "");
  return (
    withPlainNumbers(signs)
      .replace(/([&|])\1/g, "$1")
      // "Let's go!", but not "n!".
      .replace(/(?<=\p{L}{2}(?:['-]\p{L})?\s?)!+(?![\p{L}\p{N}])/gu, "")
      .replace(/[\s.,;:?¿¡"“”„«»「」『』《》()]+/g, " ")
      // "4 x 5" and "length x width"
      .replace(/(?<=\d ?)x(?= ?\d)|(?<=\b\p{L} |\p{L}{4} )x(?= \p{L})/gu, "*")
      .replace(/ ([^\p{L}\p{M}\p{N}\s]+) /gu, "$1")
      .trim()
      .replace(/^(the|an?|to) (?=\p{L}{2})/u, "")
      .replace(missableSigns, "$&·")
      // "5m/s" is "5 m/s", but "1 5" is not "15".
      .replace(/(?<!\d) | (?![\d·])/g, "")
  );
}

const missableSigns =
  /(?<=[\p{L}\p{M}]{3}|\p{Lo})[\p{P}→]|(?<!^|[<=])[\p{P}→](?=[\p{L}\p{M}]{3}|\p{Lo})|(?<=\p{L}{2}|[α-ω])-(?=\d|\p{L}{2})|(?<=\d)-(?=\p{L}{2})|^['〜](?=\p{L}{3}|\p{Lo})|^-(?=\p{L}{3,}$)|(?<=.)\*(?= ?\p{L})|(?<=\p{L}\d*|^| )\^|(?<=\p{L} ?)_(?=[\p{L}\d])|[\p{Sc}§]|(?<=^|\p{Nd} ?)°/gu;

function withTypedSigns(text: string): string {
  const letters = text
    // "10³" is not "103", nor "1½" "11/2".
    .replace(/[²³¹\u2070-\u207fˣ]+/g, "^$&")
    .replace(/(?<=\d)(?=[¼-¾⅐-⅞])/g, " ")
    .normalize("NFKD")
    .toLowerCase()
    // Accents that only help to read: neither Latin nor Greek ones. "й" and "ў" are letters of their own, and "≠" is "=" with U+0338.
    .replace(
      /(?!(?<=[иу])\u0306|\u0338)(?<![\p{Script=Latin}α-ω][\u0300-\u036f]*)[\u0300-\u036f]|[\u0653-\u0655\u0060]|\ufe0f/gu,
      "",
    );
  return (
    foldTypedSigns(foldLetters(letters))
      .normalize()
      // "E-flat major"
      .replace(/(?<=\b[a-g])[ -]sharp\b/g, "#")
      .replace(/(?<=\b[a-g])[ -]flat\b/g, "b")
      .replace(
        /<?[-=]{1,2}>|[<>!]=|-(?:and|or)\b-?|\p{Script=Latin}+|./gsu,
        (written) => typedSigns.get(written) ?? written,
      )
  );
}

/** Between commas stands one sign in all the ways in which people write it. The first one stands for all. */
const waysToWrite = `- − —, * × · ⋅, / ÷ ⁄, +- ±, ↔ <-> <=> ⇔ ⇌, → -> --> => ⇒, ≤ <=, ≥ >=, ≠ !=, ! ¬, && ∧, || ∨, & and -and-,
  | or -or -or-, √ sqrt, # ♯, b ♭, ' ′, 〜 ~, % percent, ∞ infinity, u μ, pi π, α alpha, β beta, γ gamma, δ delta, ε epsilon,
  η eta, θ theta, κ kappa, λ lambda, ν nu, ρ rho, σ sigma, τ tau, φ phi, χ chi, ψ psi, ω omega`;

const typedSigns = new Map(
  waysToWrite.split(/,\s+/).flatMap((ways) => {
    const [first, ...others] = ways.split(" ");
    return others.map((other) => [other, first!] as const);
  }),
);

/** "$5" is "5 $", ".5" is "0.5", and thousands may stand apart. */
function withPlainNumbers(text: string): string {
  return text
    .replace(/(\p{Sc})\s*([\d.,]+)/gu, "$2$1")
    .replace(/(?<!\d)\.(?=\d)/g, "0.")
    .replace(/(?<![\d.,])[1-9]\d{0,2}([ ,.'])\d{3}(?:\1\d{3})*(?!\d)/g, (number, separator: string) => {
      const isDecimal = separator === "." && number.split(".").length === 2 && numberSigns().thousands !== ".";
      return isDecimal ? number : number.replaceAll(separator, " ·");
    });
}
