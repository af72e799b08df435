import { allowedTags, globalAttributes } from "#client/ai_calls/replies/html_tags.ts";
import { isUserFileUrl } from "#client/storage/backend/backend_request.ts";

/** Who wrote the text: a model, whose words are foreign, or a person. */
export type ContentSource = "ai" | "authored";

const IMAGE_DATA = /^data:image\/(?:png|gif|jpeg|jpg|webp|avif|bmp|x-icon|svg\+xml)[;,]/i;

/** Whether an address may stand in a link, or in an image. */
export function isSafeUrl(value: unknown, isImage: boolean): value is string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: browsers leave some of them out when they read an address
  if (typeof value !== "string" || /[\u0000-\u001F\u007F-\u009F\\]/.test(value)) return false;
  const scheme = /^([^/?#:]*):/.exec(value.trim())?.[1].toLowerCase();
  if (scheme === undefined) return isImage;
  if (scheme === "http" || scheme === "https") return true;
  return isImage ? scheme === "blob" || IMAGE_DATA.test(value.trim()) : scheme === "mailto" || scheme === "tel";
}

/** Showing an image tells its host. In the words of a model, that could carry away what it has read. */
export function isAllowedImageUrl(url: string, inputImageUrls: readonly string[]): boolean {
  return inputImageUrls.includes(url) || isUserFileUrl(url) || /^(data:image\/|blob:)/i.test(url);
}

const alignments = ["left", "center", "right", "justify", "top", "middle", "bottom"];

/** What stays of the attributes that a text gives a tag. */
export function filterAttributes(
  tag: string,
  attributes: Readonly<Record<string, unknown>> | undefined,
  allowed: readonly string[],
): Record<string, unknown> {
  if (tag === "input") return { type: "checkbox", disabled: true, readOnly: true, ...checked(attributes) };
  const kept: Record<string, unknown> = {};
  for (const [given, value] of Object.entries(attributes ?? {})) {
    const spelled = given.toLowerCase() === "class" ? "classname" : given.toLowerCase();
    const name = allowed.find((each) => each.toLowerCase() === spelled);
    if (name && isAllowedValue(name, value)) kept[name] = value;
  }
  return kept;
}

const checked = (attributes: Readonly<Record<string, unknown>> | undefined) =>
  attributes?.checked === undefined || attributes.checked === false ? {} : { checked: true };

function isAllowedValue(name: string, value: unknown): boolean {
  if (typeof value === "number" || typeof value === "boolean") return name !== "href" && name !== "src";
  if (typeof value !== "string" || value.trimStart().startsWith("<")) return false;
  if (name === "href" || name === "src") return isSafeUrl(value, name === "src");
  if (name === "className") return /^lang(uage)?-[\w+-]+$/.test(value);
  if (name === "dir") return ["ltr", "rtl", "auto"].includes(value);
  return name !== "align" || alignments.includes(value.toLowerCase());
}

export function allowedAttributesOf(tag: string, customTags: CustomTags): readonly string[] {
  const own = Object.hasOwn(allowedTags, tag) ? [...globalAttributes, ...allowedTags[tag]] : [];
  return [...own, ...(Object.hasOwn(customTags, tag) ? customTags[tag] : [])];
}

/** The caller's own elements with the attributes of each, by names in lower case. */
export type CustomTags = Readonly<Record<string, readonly string[]>>;

export const isKnownTag = (tag: string, customTags: CustomTags) =>
  Object.hasOwn(allowedTags, tag) || Object.hasOwn(customTags, tag);
