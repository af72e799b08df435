import { gemoji } from "gemoji";

export interface EmojiHit {
  /** The sign itself. */
  text: string;
  name: string;
}

export const allEmojis: readonly EmojiHit[] = gemoji.map(({ emoji, description }) => ({
  text: emoji,
  name: description,
}));

/** Emojis whose names or meanings begin with what was typed. Those that are called like that come first. */
export function findEmojis(query: string, most = 8): EmojiHit[] {
  const typed = query
    .toLowerCase()
    .split(/[\s_]+/)
    .filter(Boolean);
  const hits: (EmojiHit & { rank: number })[] = [];
  for (const { emoji, names, description, tags } of gemoji) {
    const nameWords = [...names, description]
      .join(" ")
      .toLowerCase()
      .split(/[\s_]+/);
    const words = [...nameWords, ...tags];
    if (!typed.every((start) => words.some((word) => word.startsWith(start)))) continue;
    const isCalledSo = names.includes(typed.join("_")) ? 0 : nameWords[0].startsWith(typed[0] ?? "") ? 1 : 2;
    hits.push({ text: emoji, name: description, rank: isCalledSo });
  }
  return hits.sort((a, b) => a.rank - b.rank).slice(0, most);
}
