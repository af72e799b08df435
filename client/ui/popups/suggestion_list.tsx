import { Fragment, type ReactElement, type ReactNode, useEffect, useRef } from "react";
import { MenuHeading, RowContent, type RowTexts, rowLook } from "./menu_row.tsx";

export interface Suggestion extends RowTexts {
  id: string;
  /** Stands above the first suggestion of each group. */
  group?: ReactNode;
}

export interface SuggestionListProps {
  suggestions: readonly Suggestion[];
  activeIndex: number;
  onActivate(index: number): void;
  onChoose(index: number): void;
  /** For the `aria-controls` of the text field; the active row's id is this, "-" and its index. */
  id?: string;
  "aria-label"?: string;
}

/**
 * What fits the text that somebody is typing. The keyboard focus stays with the text, so whoever owns the text passes on
 * the keys (see `moveActiveIndex`). Beside a caret it stands in a `Popup` with `dontTakeFocus`.
 */
export function SuggestionList({
  suggestions,
  activeIndex,
  onActivate,
  onChoose,
  id,
  ...rest
}: SuggestionListProps): ReactElement {
  const list = useRef<HTMLDivElement>(null);
  const hasPictures = suggestions.some((each) => each.artwork);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the row that is marked now must be in view
  useEffect(() => {
    list.current?.querySelector("[aria-selected=true]")?.scrollIntoView({ block: "nearest" });
  }, [activeIndex, suggestions]);

  return (
    <div ref={list} id={id} role="listbox" className="p-1.5" {...rest}>
      {suggestions.map((suggestion, index) => (
        <Fragment key={suggestion.id}>
          {suggestion.group && suggestion.group !== suggestions[index - 1]?.group && (
            <MenuHeading>{suggestion.group}</MenuHeading>
          )}
          {/* biome-ignore lint/a11y/useFocusableInteractive: the text keeps the focus */}
          {/* biome-ignore lint/a11y/useKeyWithClickEvents: the owner of the text handles the keys */}
          <div
            role="option"
            id={id && `${id}-${index}`}
            aria-selected={index === activeIndex}
            onPointerMove={() => index !== activeIndex && onActivate(index)}
            // The text would lose its caret.
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => onChoose(index)}
            className={`cursor-pointer aria-selected:zq-clr-background-accent aria-selected:zq-clr-content-accent ${rowLook}`}
          >
            <RowContent {...suggestion} hasPictureColumn={hasPictures} />
          </div>
        </Fragment>
      ))}
    </div>
  );
}

/** The index after an arrow key, round the ends; nothing for other keys. Before the first one, -1, nothing is marked. */
export function moveActiveIndex(key: string, activeIndex: number, count: number): number | undefined {
  if (count === 0) return undefined;
  if (key === "ArrowDown") return (activeIndex + 1) % count;
  if (key === "ArrowUp") return (activeIndex > 0 ? activeIndex : count) - 1;
  return undefined;
}
