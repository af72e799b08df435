/*
 * Supplies the made-up text of the notes: phrases for lines and rarer words for titles. Everyday
 * words come first in one long list and invented terms after them, and phrases draw from it with a
 * strong preference for the front. The list is built once, when the module loads, and is the same
 * for every seed.
 */
import { Random } from "./random.ts";

const common =
  "the of and to in is a that for it as with on by are from this which be or an at not can when has its into more than also between each other first only after new most through same one two both high low small large part form used known called found makes gives takes shows keeps moves water light energy time body blood cell heart wall heat field force group point line state system model theory rule law case cause effect change growth loss rate level value measure example problem question answer method result study reason history war city river trade church king party market price work people life world language book story music art".split(
    " ",
  );

const beginnings =
  "photo hydro thermo neuro cardio micro macro electro bio geo astro cyto hemo patho psycho socio techno chrono endo exo hyper hypo iso meta mono poly proto pseudo auto hetero homo inter intra ortho para peri syn trans ultra chemo dermo gastro hepato immuno lympho myo nephro osteo phono".split(
    " ",
  );
const middles =
  "cyt gen phor lys graph log metr morph path plast scop stas tax therm troph tom chrom derm kin nom phil phon spher soph gram".split(
    " ",
  );
const endings = "osis ic ism ology ation ase ine al ity ous ium oid ate ist ive ular emia".split(" ");
/**
 * 49 × 25 × 17 = 20,825 terms, such as "photocytosis". The fixed seed keeps their order apart from
 * the caller's numbers, and shuffling keeps the favoured front from being all "photo" words.
 */
const terms = new Random(1).shuffled(
  beginnings.flatMap((start) => middles.flatMap((middle) => endings.map((end) => start + middle + end))),
);

/** Some words stand in every other line, thousands of others in a handful. */
const vocabulary: readonly string[] = [...common, ...terms];

function wordsOf(random: Random, count: number): string {
  return Array.from({ length: count }, () => random.popular(vocabulary)).join(" ");
}

/** What a line holds: mostly a phrase, now and then a paragraph. */
export function phrase(random: Random, median = 9): string {
  // One to 120 words. One standard deviation above a median of 9 gives 9 × e^0.6 ≈ 16.4, so 17.
  return capitalised(wordsOf(random, Math.min(Math.ceil(random.logNormal(median, 0.6)), 120)));
}

/** Of rarer words than lines have, as titles are. */
export function title(random: Random): string {
  // Draws evenly from the terms alone, unlike `wordsOf`, where the 118 common words make up about
  // 48% of the draws.
  return capitalised(
    Array.from({ length: random.between(1, 3) }, () => terms[random.between(0, terms.length - 1)]).join(" "),
  );
}

function capitalised(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1);
}
