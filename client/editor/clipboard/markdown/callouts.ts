/** Programs that know callouts name their kinds, and show a sign for each. */
const icons: Record<string, string> = {
  note: "ℹ️",
  info: "ℹ️",
  tip: "💡",
  hint: "💡",
  important: "❗",
  warning: "⚠️",
  caution: "🛑",
  danger: "🛑",
  question: "❓",
  example: "📋",
  bug: "🐞",
  success: "✅",
};
const WITHOUT_ICON = "callout";

const sign = /^\\?\[!([\w-]+)\][+-]?(?:\s+|$)(?:(\p{Extended_Pictographic}\S*)(?:\s+|$))?/u;

/** Within a quote: "[!TIP] Words", or a sign of its own: "[!NOTE] 🧪 Words". `words` may be missing, and then stand in the next row. */
export function readCallout(content: string): { icon: string; name: string; words: string } | undefined {
  const [whole, kind, own] = sign.exec(content) ?? [];
  if (!kind) return undefined;
  const icon = own ?? icons[kind.toLowerCase()] ?? "";
  return { icon, name: kind[0]!.toUpperCase() + kind.slice(1).toLowerCase(), words: content.slice(whole!.length) };
}

export function signOfCallout(icon: string): string {
  const kind = icon ? Object.keys(icons).find((name) => icons[name] === icon) : WITHOUT_ICON;
  return kind ? `[!${kind.toUpperCase()}] ` : `[!NOTE] ${icon} `;
}
