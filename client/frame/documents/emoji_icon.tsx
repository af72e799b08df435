import type { Icon, IconProps } from "#client/ui/icons/make_icon.tsx";

const iconsByEmoji = new Map<string, Icon>();
const anEmoji = /\p{Emoji_Presentation}|\p{Extended_Pictographic}\uFE0F/u;

/** The same component each time, so that nothing is drawn anew. Nothing for what is no emoji, such as the name of a picture. */
export function emojiIcon(emoji: string | undefined): Icon | undefined {
  if (!emoji || emoji.length > 20 || !anEmoji.test(emoji)) return undefined;
  let icon = iconsByEmoji.get(emoji);
  if (!icon) iconsByEmoji.set(emoji, (icon = makeEmojiIcon(emoji)));
  return icon;
}

function makeEmojiIcon(emoji: string): Icon {
  // biome-ignore lint/correctness/noComponentHookFactories: each is made once and kept
  function EmojiIcon({ size = 24, className = "" }: IconProps) {
    return (
      <svg aria-hidden width={size} height={size} viewBox="0 0 24 24" className={`shrink-0 ${className}`}>
        <text x="12" y="19.5" fontSize="20" textAnchor="middle">
          {emoji}
        </text>
      </svg>
    );
  }
  return Object.assign(EmojiIcon, { iconName: `emoji/${emoji}` });
}
