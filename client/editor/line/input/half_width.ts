const otherForms: Readonly<Record<string, string>> = { "【": "[", "】": "]", "《": "<", "》": ">", "￥": "$" };

/** The signs that input methods write for the same keys count as what stands on the keys. */
export function halfWidth(signs: string): string {
  return signs.replace(/[\uFF01-\uFF5E【】《》￥]/g, (sign) => otherForms[sign] ?? sign.normalize("NFKC"));
}
