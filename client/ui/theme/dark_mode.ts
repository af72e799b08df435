import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { readLocalStorage } from "#libs/shared/local_storage.ts";
import { useReactive } from "../hooks/use_reactive.ts";

export type Theme = "light" | "dark" | "system";

/** What the page's first script has shown stays until the settings have loaded: another theme would flash between them. */
function themeOfLastStart(): Theme {
  try {
    return JSON.parse(readLocalStorage("theme")!) ?? "system";
  } catch {
    return "system";
  }
}

const theme = new ReactiveVar<Theme>(themeOfLastStart(), Object.is, "theme");
const isSystemDark = new ReactiveVar<boolean>(false, Object.is, "isSystemDark");

/** Shows the light theme while it is set, whatever the user's theme: for printing. */
export const forceLightTheme = new ReactiveVar<boolean>(false, Object.is, "forceLightTheme");

export function isDarkMode(): boolean {
  if (forceLightTheme.get()) return false;
  return theme.get() === "system" ? isSystemDark.get() : theme.get() === "dark";
}

export function useIsDarkMode(): boolean {
  return useReactive(isDarkMode, [], "useIsDarkMode");
}

export function setTheme(value: Theme): void {
  theme.set(value);
}

if (typeof matchMedia === "function") {
  const query = matchMedia("(prefers-color-scheme: dark)");
  isSystemDark.set(query.matches);
  query.addEventListener("change", () => isSystemDark.set(query.matches));
}
if (typeof document !== "undefined") {
  Tracker.autorun(() => document.documentElement.classList.toggle("dark", isDarkMode()), "themeClass");
}
