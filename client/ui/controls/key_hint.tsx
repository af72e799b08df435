import type { ReactElement } from "react";
import { Env } from "#libs/shared/env.ts";

const macNames: Record<string, string> = { Mod: "⌘", Shift: "⇧", Alt: "⌥", Ctrl: "⌃" };
const otherNames: Record<string, string> = { Mod: "Ctrl" };
const commonNames: Record<string, string> = {
  ArrowUp: "↑",
  ArrowDown: "↓",
  ArrowLeft: "←",
  ArrowRight: "→",
  Escape: "Esc",
  Enter: "↵",
  Backspace: "⌫",
  Delete: "delete",
};

/** The keys as this computer's keyboard names them: "Mod+Shift+p" is "Ctrl Shift P", or "⌘⇧P" on a Mac. */
export function keysToText(keys: string, isMac = Env.os.isLikeMac): string {
  // The key "+" itself ends the text: "Mod++".
  const names = keys.split(/\+(?!$)/).map((key) => {
    const name = (isMac ? macNames : otherNames)[key] ?? commonNames[key] ?? key;
    return name.length === 1 ? name.toUpperCase() : name;
  });
  return names.join(isMac ? "" : " ");
}

interface KeyHintProps {
  keys: string;
  /** In the colours of the button that it stands on. */
  isOnButton?: boolean;
  /** Without a box, in the rows of a menu. */
  isPlain?: boolean;
}

/** Phones have no such keys. */
export function KeyHint({ keys, isOnButton, isPlain }: KeyHintProps): ReactElement | null {
  if (Env.mobile.mode.isPhone) return null;
  const box = isOnButton
    ? "min-w-[15px] border border-current/25 px-1 opacity-80"
    : "min-w-[15px] border zq-clr-border zq-clr-background-primary px-1 zq-clr-content-tertiary";
  return (
    <kbd
      data-button-shortcut={isOnButton || undefined}
      className={`inline-block shrink-0 whitespace-nowrap rounded-xs text-center font-medium font-sans text-xs ${isPlain ? "zq-clr-content-tertiary" : box}`}
    >
      {keysToText(keys)}
    </kbd>
  );
}
