/*
 * Turns lists of words into regular expressions that tell, for the code of a language, what the
 * text before a day, a time or an hour ends with. The tables hold only the alternatives;
 * wordsByLanguage adds the anchors and flags when a language is asked for. A language has to stand
 * in the first table to get any patterns, while entries for times and hours are optional.
 */
import { LazyKeyedMap } from "#client/runtime/values/lazy_keyed_map.ts";

/**
 * What stands before the name of a day, by the language of the interface: what begins a time, what belongs to the day, and what
 * makes the day a part of the sentence. A star is any ending.
 */
const words: Readonly<Record<string, readonly [start: string, due: string, others: string]>> = {
  en: [
    "(?:starting )?(?:from|starting|starting on)",
    "(?:due )?(?:by|due|for|before|on|until)",
    "an?|the|every|each|any|other|next|last|past|previous|first|second|third|\\d+(?:st|nd|rd|th)|to|of|about|with|without|at|into|after|since|till|through|during|between|among|against|within|like|than|as|per|via|vs|and|or|but|nor|if|when|because|is|are|was|were|my|your|our|their",
  ],
  de: [
    "ab",
    "(?:fällig )?(?:bis zum|bis|zum|am|für|vor|fällig)",
    "jede[nmrs]?|de[mnrs]|die|das|eine[mnrs]?|ein|nächste[nmrs]?|letzte[nmrs]?|vorige[nmrs]?|zu|zur|von|vom|über|mit|ohne|bei|beim|nach|seit|während|zwischen|wie|als|und|oder|aber|wenn|weil|ist|war|mein|unser",
  ],
  ar: ["من|ابتداء من", "(?:في |قبل |حتى )?يوم|في|قبل|حتى", "كل|إلى|مع|عن|و|بعد"],
  cs: ["od", "v|ve|na|před", "každ*|do|z|ze|s|se|o|k|ke|a|i|nebo|po|příští|minul*|posledn*"],
  da: ["fra", "på|inden|før|senest", "hver|til|den|en|et|af|med|om|og|eller|efter|næste|sidste"],
  es: [
    "(?:desde|a partir de)(?: el)?",
    "(?:para |hasta |antes del? )?el|este|para|hasta",
    "cada|los|las|la|un|una|del?|al?|en|con|sin|sobre|y|o|entre|próximo|último|pasado|por",
  ],
  fi: ["alkaen", "viimeistään|ennen", "joka|ja|tai|ensi|viime|jälkeen"],
  fr: [
    "depuis|dès|à partir de",
    "(?:pour |avant )?le|ce|pour|avant",
    "chaque|les|la|une?|des?|du|aux?|à|en|avec|sans|sur|et|ou|entre|dernier|par|chez",
  ],
  gr: [
    "από(?: την?| το)?",
    "(?:για |μέχρι |πριν )?(?:την?|το)|για|μέχρι|ως|πριν",
    "κάθε|της|του|των|με|και|ή|στην?|στο|μια|ένα|επόμεν*|περασμέν*",
  ],
  he: ["החל מ", "עד|לפני", "כל|של|עם|על|או|אחרי"],
  id: ["mulai", "(?:pada )?hari|pada|untuk|sebelum", "setiap|tiap|dari|sampai|dan|atau|dengan|tentang|di|ke"],
  it: ["da|dal|dalla", "entro|per", "ogni|il|la|una?|di|del|della|al?|in|con|su|e|o|tra|fra|scors*|prossim*"],
  nl: ["vanaf", "op|voor|uiterlijk", "elke|iedere|tot|de|het|een|van|met|over|en|of|na|vorige|volgende|afgelopen"],
  no: ["fra", "på|innen|før|senest", "hver|til|den|en|et|av|med|om|og|eller|etter|neste|sist"],
  pl: ["od", "we?|na|przed", "każd*|do|z|ze|o|i|lub|albo|po|co|przyszł*|ostatni*"],
  "pt-br": [
    "desde|a partir de",
    "na|no|até|para",
    "cada|tod[ao]s?|as?|os?|uma?|d[eao]|em|com|sem|sobre|e|ou|entre|próxim*|últim*|por",
  ],
  ru: ["со?", "во?|на|до|перед", "кажд*|по|про|от|из|об?|ко?|и|или|за|через|после|прошл*|следующ*"],
  sv: ["från", "på|före|innan|senast", "varje|till|den|en|ett|av|med|om|och|eller|efter|nästa|förra"],
  tr: ["(?!)", "en geç", "her|bu|bir|ve|veya|ile|geçen|gelecek|önümüzdeki"],
  uk: ["від|із|з", "в|у|на|до|перед", "кож*|по|про|і|й|та|або|за|через|після|минул*|наступн*"],
  vi: ["từ", "vào|trước", "mỗi|đến|của|và|hoặc|với|về|các|những"],
};

/** What stands before a time. */
const beforeTimes: Readonly<Record<string, string>> = {
  en: "at",
  de: "um",
  cs: "ve?",
  es: "a las?",
  fr: "à",
  gr: "στις|στη",
  it: "(?:alle )?ore|alle",
  nl: "om",
  pl: "o",
  "pt-br": "às?|à",
  ru: "во?",
  uk: "об?",
};

/** This means nothing but an hour: a number behind it is one. */
const beforeHours: Readonly<Record<string, string>> = {
  ar: "(?:في )?الساعة",
  da: "kl|klokken",
  fi: "klo|kello",
  he: "בשעה",
  id: "pukul|jam",
  no: "kl|klokken|klokka",
  pl: "(?:o )?(?:godz|godzinie)",
  sv: "kl|klockan",
  tr: "saat",
  vi: "lúc",
};

/**
 * The patterns have no g flag, so they keep no position between calls and one object can serve
 * many texts.
 */
export interface WordsBeforeDays {
  /** Both at the end of what stands there. */
  start: RegExp;
  due: RegExp;
  /** The whole last word. */
  others: RegExp;
  /** At the end of what stands before a time, or before an hour. */
  time: RegExp;
  /**
   * Matches nothing where the language has no entry, as in English, so it can be used without
   * asking first.
   */
  hour: RegExp;
}

const wordsByLanguage = new LazyKeyedMap((languageCode: string): WordsBeforeDays | undefined => {
  const [start, due, others] = words[languageCode] ?? [];
  // An empty list counts as a missing one and would drop the whole language. That is why Turkish
  // has "(?!)", which never matches, where it has no word for a start.
  if (!start || !due || !others) return undefined;
  // A space in a list stands for any run of white space, and a star for any letters, so "každ*"
  // also finds "každý"; a star can therefore not be a quantifier there. \p{L} needs the u flag.
  // The $ makes the search go on to a longer alternative: "starting on" is found although
  // "starting" comes first. It also means that text with a space at its end does not match.
  const pattern = (before: string, list: string) =>
    new RegExp(`${before}(?:${list.replaceAll(" ", "\\s+").replaceAll("*", "\\p{L}*")})$`, "iu");
  // Allows a full stop for short forms such as "kl." or "godz.". Stars are not replaced here, so
  // these lists cannot use them for endings.
  const patternOfTimes = (list = "(?!)") => new RegExp(`(?:^|\\s)(?:${list.replaceAll(" ", "\\s+")})\\.?$`, "iu");
  // "start" and "due" may follow other words: "report due by" matches. "others" has to fill the
  // text from its beginning, so "the" matches and "with the" does not.
  return {
    start: pattern("(?:^|\\s)", start),
    due: pattern("(?:^|\\s)", due),
    others: pattern("^", others),
    time: patternOfTimes(beforeTimes[languageCode]),
    hour: patternOfTimes(beforeHours[languageCode]),
  };
});

/** Nothing for languages without such words. */
export const wordsBeforeDays = (languageCode: string): WordsBeforeDays | undefined => wordsByLanguage.get(languageCode);
