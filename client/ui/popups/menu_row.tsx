import { memo, type ReactElement, type ReactNode } from "react";
import { CheckMark } from "../controls/checkbox.tsx";
import { KeyHint } from "../controls/key_hint.tsx";
import type { Icon } from "../icons/make_icon.tsx";

/** What a row of a menu or of a list of suggestions says. */
export interface RowTexts {
  label: ReactNode;
  artwork?: Icon;
  shortcut?: string;
  /** In quiet letters under the label. */
  description?: ReactNode;
  /** Marks the present choice among several. */
  isSelected?: boolean;
  /** A control at its end. Clicks on it don't choose the row when they go no further. */
  end?: ReactNode;
}

export const rowLook = "flex min-h-[34px] items-center gap-2.5 rounded-sm px-2 py-1.5 text-start";

/** Long lists are drawn again at every key, with mostly the same rows. */
export const RowContent = memo(function RowContent({
  label,
  artwork: Artwork,
  shortcut,
  description,
  isSelected,
  end,
  hasPictureColumn,
}: RowTexts & { hasPictureColumn: boolean }): ReactElement {
  return (
    <>
      {hasPictureColumn && (
        <span className="grid w-4 shrink-0 place-items-center">
          {isSelected ? <CheckMark size={14} /> : Artwork && <Artwork size={16} />}
        </span>
      )}
      <span className="min-w-0 flex-1 font-medium">
        <span className="block truncate">{label}</span>
        {description && (
          <span className="block truncate font-normal text-sm zq-clr-content-tertiary">{description}</span>
        )}
      </span>
      {shortcut && <KeyHint keys={shortcut} isPlain />}
      {end}
    </>
  );
});

export function MenuHeading({ children }: { children: ReactNode }): ReactElement {
  return (
    <div className="px-2 pt-2 pb-1 font-semibold text-xs zq-clr-content-tertiary tracking-[0.02em]">{children}</div>
  );
}
