/** The HTML that may come through in foreign text, with the attributes of each tag. All of them also take the global ones. */
export const allowedTags: Readonly<Record<string, readonly string[]>> = {
  ...none(
    "abbr address article aside b bdi bdo blockquote br caption cite dd del dfn dl dt em figcaption figure footer header hr i ins kbd li",
  ),
  ...none(
    "mark pre q rp rt ruby s samp section small span strike strong sub summary sup table tbody tfoot thead time tr u ul var wbr",
  ),
  center: ["align"],
  div: ["align"],
  h1: ["align"],
  h2: ["align"],
  h3: ["align"],
  h4: ["align"],
  h5: ["align"],
  h6: ["align"],
  p: ["align"],
  a: ["href"],
  code: ["className"],
  details: ["open"],
  img: ["src", "alt", "width", "height", "align"],
  input: ["type", "checked", "disabled", "readOnly"],
  ol: ["start", "reversed"],
  td: ["align", "colSpan", "rowSpan"],
  th: ["align", "colSpan", "rowSpan", "scope"],
};
export const globalAttributes: readonly string[] = ["title", "dir", "lang"];

/** Nothing of what stands in them is meant to be read. */
export const tagsDroppedWithContent = new Set(
  "math noscript script select style svg template textarea title".split(" "),
);

/** They bring something from elsewhere, or nothing at all. */
export const embeddingTags = new Set(
  "area audio base col colgroup embed frame iframe link meta object param picture source track video".split(" "),
);

export function isHtmlTag(name: string): boolean {
  const tag = name.toLowerCase();
  return Object.hasOwn(allowedTags, tag) || tagsDroppedWithContent.has(tag) || embeddingTags.has(tag);
}

function none(tags: string): Record<string, readonly string[]> {
  return Object.fromEntries(tags.split(" ").map((tag) => [tag, []]));
}
