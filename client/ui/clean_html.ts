import { allowedTags, globalAttributes } from "#client/ai_calls/replies/html_tags.ts";
import { filterAttributes } from "./markdown/markdown_rules.ts";

const tags = Object.keys(allowedTags).filter((tag) => tag !== "input");
const attributes = [...new Set([...globalAttributes, ...Object.values(allowedTags).flat()])].map((name) =>
  name === "className" ? "class" : name.toLowerCase(),
);

/**
 * What may be shown of HTML that a person wrote elsewhere: formatting, links and images, and nothing that runs. Pages need it rarely, so
 * the library loads with the first text.
 */
export async function cleanHtml(html: string): Promise<DocumentFragment> {
  const { default: purifier } = await import("dompurify");
  const fragment = purifier.sanitize(html, {
    ALLOWED_TAGS: tags,
    ALLOWED_ATTR: attributes,
    ALLOW_DATA_ATTR: false,
    ALLOW_ARIA_ATTR: false,
    RETURN_DOM_FRAGMENT: true,
  })!;
  for (const element of fragment.querySelectorAll("*")) keepAllowedAttributes(element);
  return fragment;
}

function keepAllowedAttributes(element: Element): void {
  const tag = element.localName;
  const given = Object.fromEntries([...element.attributes].map(({ name, value }) => [name, value]));
  for (const name of Object.keys(given)) element.removeAttribute(name);
  const kept = filterAttributes(tag, given, [...globalAttributes, ...(allowedTags[tag] ?? [])]);
  for (const [name, value] of Object.entries(kept)) {
    element.setAttribute(name === "className" ? "class" : name, String(value));
  }
  if (tag !== "a") return;
  element.setAttribute("rel", "noopener noreferrer");
  if (/^https?:/i.test(element.getAttribute("href") ?? "")) element.setAttribute("target", "_blank");
}

const articleTags = [...tags, "inline_math", "block_math"];
const articleAttributes = ["id", "href", "src", "alt", "width", "height", "colspan", "rowspan", "dir", "lang"];
const listAttributes = ["start", "type", "value", "reversed"];

/**
 * For articles from the web, which are stored and read like pages: with the ids to which their links lead, and with formulas. Their
 * images are files of the knowledge base or stand in the text, so that showing one asks nobody on the web for anything.
 */
export async function cleanArticle(html: string, { keepsWebImages = false } = {}): Promise<DocumentFragment> {
  const { default: purifier } = await import("dompurify");
  const fragment = purifier.sanitize(html, {
    ALLOWED_TAGS: articleTags,
    ALLOWED_ATTR: [...articleAttributes, ...listAttributes],
    ALLOW_DATA_ATTR: false,
    ALLOW_ARIA_ATTR: false,
    RETURN_DOM_FRAGMENT: true,
  })!;
  for (const link of fragment.querySelectorAll("[href]")) {
    if (!/^(https?:|mailto:|#)/i.test(link.getAttribute("href")!)) link.removeAttribute("href");
  }
  const allowedImages = keepsWebImages ? /^(https?:|data:image\/|%LOCAL_FILE%)/i : /^(data:image\/|%LOCAL_FILE%)/i;
  for (const image of fragment.querySelectorAll("img")) {
    if (!allowedImages.test(image.getAttribute("src") ?? "")) image.remove();
  }
  return fragment;
}
