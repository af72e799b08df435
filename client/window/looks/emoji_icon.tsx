import { isDocumentPicture } from "#client/records/document_pictures.ts";
import type { Icon, IconProps } from "#client/ui/icons/make_icon.tsx";
import { pageAssetUrl } from "#client/ui/illustrations/emoji_assets.ts";
import { toServedAddress } from "#libs/shared/page_bridge.ts";

const iconsByEmoji = new Map<string, Icon>();
const anEmoji = /\p{Emoji_Presentation}|\p{Extended_Pictographic}\uFE0F/u;

/** Of an emoji or one of the page's own pictures. The same component each time, so that nothing is drawn anew. Nothing for other texts. */
export function emojiIcon(stored: string | undefined): Icon | undefined {
  const isPicture = isDocumentPicture(stored ?? "");
  if (!stored || (!isPicture && (stored.length > 20 || !anEmoji.test(stored)))) return undefined;
  let icon = iconsByEmoji.get(stored);
  if (!icon) iconsByEmoji.set(stored, (icon = isPicture ? makePictureIcon(stored) : makeEmojiIcon(stored)));
  return icon;
}

function makePictureIcon(path: string): Icon {
  // biome-ignore lint/correctness/noComponentHookFactories: each is made once and kept
  function PictureIcon({ size = 24, className = "" }: IconProps) {
    const address = toServedAddress(pageAssetUrl(path));
    return (
      <img src={address} alt="" width={size} height={size} draggable={false} className={`shrink-0 ${className}`} />
    );
  }
  return Object.assign(PictureIcon, { iconName: path });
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
