/** A figure of a PDF, by its caption. */
export interface PdfFigure {
  page: number;
  figure: string;
}

const STEM_LETTERS = 5;
const SHORTEST_WORD = 3;
const LONGEST_CAPTION = 300;
const SHORT_TEXT = 400;
const stopWords = new Set(
  "the and with from that this for are its into during figure fig page which their than when what where each also between shows shown slide".split(
    " ",
  ),
);

/** The beginnings of the words that say what a caption is about: "enzymes" and "enzyme" are the same. */
export function captionStems(text: string): Set<string> {
  const words = text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}\s]/gu, " ")
    .split(/\s+/);
  const telling = words.filter((word) => word.length >= SHORTEST_WORD && !stopWords.has(word));
  return new Set(telling.map((word) => word.slice(0, STEM_LETTERS)));
}

/** The figure of the page, else the one whose caption says most of what is asked for. */
export function findFigureForPage<Figure extends PdfFigure>(
  figures: readonly Figure[],
  caption: string,
  page?: number,
  preferredPages: readonly number[] = [],
): Figure | undefined {
  const onPage = figures.find((figure) => figure.page === page);
  if (onPage) return onPage;
  const wanted = captionStems(caption);
  if (wanted.size === 0) return undefined;
  const near = preferredPages.length > 0 ? preferredPages : page === undefined ? [] : [page];
  const distanceOf = (figure: Figure) =>
    near.length === 0 ? 0 : Math.min(...near.map((each) => Math.abs(each - figure.page)));
  const scored = figures.map((figure) => {
    const stems = captionStems(figure.figure);
    return { figure, score: [...wanted].filter((stem) => stems.has(stem)).length, distance: distanceOf(figure) };
  });
  return scored
    .filter(({ score }) => score >= Math.min(2, wanted.size))
    .sort((a, b) => b.score - a.score || a.distance - b.distance)[0]?.figure;
}

export function extractCaptionLines(pageText: string): string[] {
  return pageText
    .split("\n")
    .map((line) => line.trim())
    .filter((line) => /^(?:figure|fig|abbildung|abb)\.?\s*[\divx]/i.test(line))
    .map((line) => line.slice(0, LONGEST_CAPTION));
}

/** What can be seen on a page, for a model that sees only its text. */
export function describePageFigure(
  pageText: string,
  { hasPicture, previousText = "" }: { hasPicture?: boolean; previousText?: string } = {},
): string | undefined {
  const captions = extractCaptionLines(pageText);
  if (captions.length > 0) return captions.join(" | ");
  if (hasPicture === false) return undefined;
  const text = inOneLine(pageText);
  if (text !== "" && text.length < SHORT_TEXT) return `(mostly a picture; its text: ${text})`;
  if (text !== "") return hasPicture ? `(has a picture; its text begins: ${text.slice(0, 250)})` : undefined;
  const before = inOneLine(previousText).slice(0, 150);
  return before ? `(a picture without text; the page before begins: ${before})` : "(a picture without text)";
}

const inOneLine = (text: string) => text.replace(/\s+/g, " ").trim();

/** Of a text in which each page stands below "PAGE 1:" and so on. */
export function figuresOfPages(text: string): PdfFigure[] {
  const [, ...parts] = text.split(/^PAGE (\d+):$/m);
  const pages = parts.flatMap((part, i) => (i % 2 === 0 ? { page: Number(part), text: parts[i + 1] ?? "" } : []));
  return pages.flatMap(({ page, text: ofPage }, i) => {
    const figure = describePageFigure(ofPage, { previousText: pages[i - 1]?.text });
    return figure ? { page, figure } : [];
  });
}
