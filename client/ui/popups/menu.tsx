import {
  type KeyboardEvent,
  type MouseEvent,
  type PointerEvent,
  type ReactElement,
  type ReactNode,
  useEffect,
  useRef,
  useState,
} from "react";
import { Tooltip } from "../controls/tooltip.tsx";
import { isTypedSign } from "../focus/key_letter.ts";
import { ChevronRightIcon } from "../icons/icons.ts";
import { carriedElement } from "./carried_element.ts";
import { MenuHeading, RowContent, type RowTexts, rowLook } from "./menu_row.tsx";
import type { PopupAnchor } from "./placement.ts";
import { Popup, type PopupProps } from "./popup.tsx";

export interface MenuOption extends RowTexts {
  /** Without an event where it is run as a command. */
  action?(event?: MouseEvent): void;
  disabled?: boolean;
  /** For an option that explains why it cannot be used. The menu stays open. */
  runActionIfDisabled?: boolean;
  /** What it does cannot be taken back. */
  isDangerous?: boolean;
  /** `isSelected` is switched on and off, whatever the other options are. */
  isSwitch?: boolean;
  /** The menu stays open, for options that are switched one after the other. */
  preventTriggerCloseOnClick?: boolean;
  /** Says more than fits into a row, at its left. */
  tooltip?: ReactNode;
  /** For options that are dragged to another place. */
  onPointerDown?(event: PointerEvent<HTMLElement>): void;
  /** Before the menu acts on the key. */
  onKeyDown?(event: KeyboardEvent<HTMLElement>): void;
  /** Opens a further menu beside this one. */
  options?: readonly MenuEntry[];
  /** For a menu whose options are offered as commands too: this one has a command already. */
  hideInSlashMenu?: boolean;
  dataTest?: string;
}

export type MenuEntry = MenuOption | { heading: ReactNode } | "divider";

export interface MenuProps extends Pick<PopupProps, "placement" | "matchesAnchorWidth"> {
  options: readonly MenuEntry[] | (() => readonly MenuEntry[]);
  onOpen?(): void;
  /** No choice closes it. */
  dontCloseOnClick?: boolean;
  /** The button that opens the menu. */
  children: ReactNode;
}

export function Menu({ options, children, onOpen, ...popup }: MenuProps): ReactElement {
  const carrier = useRef<HTMLSpanElement>(null);
  const [isOpen, setOpen] = useState(false);
  const trigger = carriedElement(carrier.current);

  useEffect(() => {
    const element = carriedElement(carrier.current);
    element?.setAttribute("aria-haspopup", "menu");
    element?.setAttribute("aria-expanded", String(isOpen));
  }, [isOpen]);

  const open = () => {
    onOpen?.();
    setOpen(true);
  };
  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it only listens to the button that it carries */}
      <span
        ref={carrier}
        className="contents"
        onClick={() => (isOpen ? setOpen(false) : open())}
        onKeyDown={(event) => {
          if (event.key !== "ArrowDown" || isOpen) return;
          event.preventDefault();
          open();
        }}
      >
        {children}
      </span>
      {isOpen && (
        <MenuPopup
          anchor={trigger}
          options={typeof options === "function" ? options() : options}
          onClose={() => setOpen(false)}
          {...popup}
        />
      )}
    </>
  );
}

export interface MenuPopupProps extends Pick<PopupProps, "placement" | "matchesAnchorWidth" | "gap"> {
  anchor: PopupAnchor;
  options: readonly MenuEntry[];
  /** Closes this menu. */
  onClose(): void;
  /** Closes this menu and those that it was opened from. */
  onCloseAll?(): void;
  dontCloseOnClick?: boolean;
}

const SUBMENU_HOVER_MS = 120;

/** An open menu. Arrow keys, Home, End and typed letters move through it; Enter and Space choose. */
export function MenuPopup({
  options,
  onClose,
  onCloseAll = onClose,
  dontCloseOnClick,
  ...popup
}: MenuPopupProps): ReactElement {
  const list = useRef<HTMLDivElement>(null);
  const typed = useRef({ text: "", at: 0 });
  const hoverTimer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const [openSubmenu, setOpenSubmenu] = useState<{ option: MenuOption; anchor: Element }>();
  // A switch that is off needs no room for its mark, unless it gets that here.
  const hasMark = ({ isSelected, isSwitch, preventTriggerCloseOnClick }: MenuOption) =>
    isSelected || (isSelected === false && (!isSwitch || preventTriggerCloseOnClick));
  const hasPictures = options.some((entry) => isOption(entry) && (entry.artwork || hasMark(entry)));

  useEffect(() => () => clearTimeout(hoverTimer.current), []);

  const rows = () => [...(list.current?.querySelectorAll<HTMLElement>(":scope > [role^=menuitem]") ?? [])];

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    // Keys pressed in a submenu come up through the component tree.
    if (!(event.target instanceof Node && list.current?.parentElement?.contains(event.target))) return;
    const all = rows();
    const current = all.indexOf(document.activeElement as HTMLElement);
    const row = rowForKey(event, all, current, typed.current);
    // After a letter that fits nothing, Enter must not take what those before it have found.
    const target = row ?? (isTypedSign(event) && event.key !== " " ? list.current.parentElement : undefined);
    if (event.key === "Tab") onCloseAll();
    else if (event.key === "ArrowRight" && all[current]?.ariaHasPopup) all[current].click();
    else if (event.key === "ArrowLeft" && onCloseAll !== onClose) onClose();
    else if (!target) return;
    else target.focus();
    event.preventDefault();
    event.stopPropagation();
  };

  const handleMenuItemClick = (option: MenuOption, event: MouseEvent) => {
    if (option.options && !option.disabled) {
      setOpenSubmenu({ option, anchor: event.currentTarget as Element });
      return;
    }
    if (!option.disabled || option.runActionIfDisabled) option.action?.(event);
    if (!option.disabled && !option.preventTriggerCloseOnClick && !dontCloseOnClick) onCloseAll();
  };

  return (
    <Popup
      role="menu"
      onClose={onClose}
      onKeyDown={onKeyDown}
      className="min-w-[180px] max-w-[min(420px,calc(100vw-16px))]! p-1.5"
      {...popup}
    >
      <div ref={list}>
        {options.map((entry, index) => {
          // biome-ignore-start lint/suspicious/noArrayIndexKey: the entries of an open menu keep their places
          if (entry === "divider") return <div key={index} className="mx-2 my-1.5 border-t" />;
          if (!isOption(entry)) return <MenuHeading key={index}>{entry.heading}</MenuHeading>;
          return (
            <MenuRow
              key={index}
              option={entry}
              hasPictureColumn={hasPictures}
              isExpanded={entry.options && openSubmenu?.option === entry}
              onChoose={(event) => handleMenuItemClick(entry, event)}
              onHover={(row) => {
                row.focus({ preventScroll: true });
                clearTimeout(hoverTimer.current);
                hoverTimer.current = setTimeout(
                  () => setOpenSubmenu(entry.options && !entry.disabled ? { option: entry, anchor: row } : undefined),
                  SUBMENU_HOVER_MS,
                );
              }}
            />
          );
          // biome-ignore-end lint/suspicious/noArrayIndexKey: see above
        })}
      </div>
      {openSubmenu?.option.options && (
        <MenuPopup
          anchor={openSubmenu.anchor}
          placement="right-start"
          gap={2}
          options={openSubmenu.option.options}
          onClose={() => setOpenSubmenu(undefined)}
          onCloseAll={onCloseAll}
          dontCloseOnClick={dontCloseOnClick}
        />
      )}
    </Popup>
  );
}

interface MenuRowProps {
  option: MenuOption;
  hasPictureColumn: boolean;
  isExpanded?: boolean;
  onChoose(event: MouseEvent): void;
  onHover(row: HTMLElement): void;
}

function MenuRow({ option, hasPictureColumn, isExpanded, onChoose, onHover }: MenuRowProps): ReactElement {
  const { disabled, isSelected, isDangerous } = option;
  const choiceRole = option.isSwitch ? "menuitemcheckbox" : "menuitemradio";
  const role = isSelected === undefined ? { role: "menuitem" } : { role: choiceRole, "aria-checked": isSelected };
  const row = (
    <button
      type="button"
      {...role}
      aria-disabled={disabled}
      aria-haspopup={option.options ? "menu" : undefined}
      aria-expanded={isExpanded}
      data-test={option.dataTest}
      tabIndex={-1}
      onPointerMove={(event) => {
        if (document.activeElement !== event.currentTarget) onHover(event.currentTarget);
      }}
      onPointerDown={option.onPointerDown}
      onKeyDown={option.onKeyDown}
      onClick={onChoose}
      className={`w-full aria-disabled:cursor-default aria-disabled:opacity-50 ${rowLook} ${isDangerous ? "zq-clr-content-danger focus:zq-clr-background-danger" : "focus:zq-clr-background-accent focus:zq-clr-content-accent aria-expanded:zq-clr-background-accent"}`}
    >
      <RowContent {...option} hasPictureColumn={hasPictureColumn} />
      {option.options && <ChevronRightIcon size={14} className="zq-clr-content-tertiary" />}
    </button>
  );
  return option.tooltip ? (
    <Tooltip label={option.tooltip} placement="left" openDelay={0} maxWidth={400}>
      {row}
    </Tooltip>
  ) : (
    row
  );
}

function isOption(entry: MenuEntry): entry is MenuOption {
  return entry !== "divider" && !("heading" in entry);
}

const TYPING_PAUSE_MS = 700;

function rowForKey(
  event: KeyboardEvent,
  rows: readonly HTMLElement[],
  current: number,
  typed: { text: string; at: number },
): HTMLElement | undefined {
  const enabled = rows.filter((row) => row.ariaDisabled !== "true");
  const index = enabled.indexOf(rows[current]);
  switch (event.key) {
    case "ArrowDown":
      return enabled[(index + 1) % enabled.length];
    case "ArrowUp":
      return enabled.at(index <= 0 ? -1 : index - 1);
    case "Home":
      return enabled[0];
    case "End":
      return enabled.at(-1);
  }
  if (!isTypedSign(event)) return undefined;
  typed.text = event.timeStamp - typed.at > TYPING_PAUSE_MS ? event.key : typed.text + event.key;
  typed.at = event.timeStamp;
  const sought = typed.text.toLowerCase();
  const textOf = (row: HTMLElement) => row.textContent.trim().toLowerCase();
  // "Read" may stand below "Reading".
  return enabled.find((row) => textOf(row) === sought) ?? enabled.find((row) => textOf(row).startsWith(sought));
}
