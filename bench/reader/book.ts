/** What a page of the book says. The same words each time, in another order on every page. */
const WORDS =
  "the heart carries signals between cells of a body whose structure divides while people read and note what they find about plants and water under light".split(
    " ",
  );
const PARAGRAPHS = 6;
const WORDS_IN_PARAGRAPH = 90;

/** A book of so many pages, to be printed: justified text in an embedded font, as a publisher sends it. */
export function bookToPrint(pages: number): string {
  const paragraph = (seed: number) =>
    `<p>${Array.from({ length: WORDS_IN_PARAGRAPH }, (_, i) => WORDS[(seed * 7 + i * i + i) % WORDS.length]).join(" ")}.</p>`;
  const sheet = (_: unknown, page: number) =>
    `<section><h2>Chapter ${page + 1}</h2>${Array.from({ length: PARAGRAPHS }, (_, i) => paragraph(page * PARAGRAPHS + i)).join("")}</section>`;
  return `<title>book</title><style>
      @page { size: 612pt 792pt; margin: 0 }
      body { margin: 0; font: 9pt serif }
      section { height: 792pt; box-sizing: border-box; padding: 56pt; overflow: hidden; break-after: page; text-align: justify }
    </style>${Array.from({ length: pages }, sheet).join("")}`;
}
