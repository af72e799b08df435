import type { ComponentType } from "react";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import type { SettingDefinition } from "#client/settings/setting_definition.ts";
import type { ButtonKind } from "../controls/button.tsx";
import type { SelectOption } from "../controls/select.tsx";
import type { Icon } from "../icons/make_icon.tsx";

/** The panes in which rows can stand. */
export type SettingsPane =
  "AI" | "Account" | "Computer" | "General" | "Help" | "Keyboard" | "Labs" | "Plugin Settings" | "Queue" | "Writing";

/**
 * What features bring to the page of settings. Each enters its groups of rows at start-up, from its own folder:
 *
 *     addSettings({ pane: "Queue", load: async () => (await import("./practice_settings.tsx")).practiceSettings });
 *
 * The rows themselves load when the page opens.
 */
export interface SettingsSource {
  /** Others open the page by it, so it never changes. */
  pane: SettingsPane;
  /** Only from the feature that brings the pane itself. */
  paneLook?: SettingsPaneLook;
  /** Among those of the same pane; by default they stand in the order in which they were added, around 0. */
  order?: number;
  /** Reactive. While it is false, nothing of the source is there. */
  isShown?(): boolean;
  load(): Promise<readonly SettingsGroup[]>;
}

export interface SettingsPaneLook {
  name: string;
  icon: Icon;
  /** In the list of panes: General 10, Writing 20, Keyboard 30, Practice 40, Labs 70, This computer 80, Help 90. */
  order: number;
  /** Other names of it. Its rows are found by their own. */
  keywords?: string;
}

/** Rows that belong together, in one box under one heading. */
export interface SettingsGroup {
  /** Unique in its pane. `settingsPage().open(pane, { group: key })` begins with it. */
  key: string;
  title?: string;
  /** On its tab, where the title is long. */
  shortTitle?: string;
  options: readonly SettingsOption[];
  /** Reactive. */
  isShown?(): boolean;
  /** The group is a screen of its own (a list of keys, a market place) and has no box around it. */
  isFrameless?: boolean;
}

export type SettingsOption = SwitchOption | ChoiceOption | NumberOption | BoxesOption | ButtonsOption | ViewOption;

interface OptionText {
  /** As people call it. Sentence case, without a full stop. */
  title: string;
  /** One quiet sentence that says what changes for the person. */
  description?: string;
  /** Further words by which people look for it. */
  keywords?: string;
  /** Reactive. */
  isShown?(): boolean;
}

/**
 * Where the value of a row lives: in `setting`, or behind functions. Whatever functions write, or a row changes beside its
 * own setting, is named in `alsoResets`, so that "Reset" finds it.
 */
interface ValueOf<T> {
  /** One without a default has nothing until the person chooses: give `valueReactive` too. */
  setting?: SettingDefinition<T> | SettingDefinition<T | undefined>;
  /** Reactive; in place of what the setting has. */
  valueReactive?(): T;
  /** False leaves all as it is: it may ask the person. */
  beforeChange?(value: T): boolean | Promise<boolean>;
  /** After the setting is written; without a setting it writes. */
  onChange?(value: T): unknown;
  /** In place of the setting's own default when the pane is reset. */
  defaultValue?: T;
  alsoResets?: readonly SettingDefinition<any>[];
}

export interface SwitchOption extends OptionText, ValueOf<boolean> {
  kind: "switch";
}

/** Yes or no, with nothing but its title: one of several boxes. */
export const box = (title: string, setting: SwitchOption["setting"]): SwitchOption => ({
  kind: "switch",
  title,
  setting,
});

interface Choice<T> extends OptionText, ValueOf<T> {
  values: readonly SelectOption<NoInfer<T>>[];
}

/** One of several values. Make it with `choice`, which checks them against the setting. */
export interface ChoiceOption<T = any> extends Choice<T> {
  kind: "choice";
}

export function choice<T>(option: Choice<T>): ChoiceOption<T> {
  return { kind: "choice", ...option };
}

/** Whole numbers only. */
export interface NumberOption extends OptionText, ValueOf<number> {
  kind: "number";
  min: number;
  max: number;
  /** Behind the field: "minutes". */
  unit?: string;
}

/** Several yes or no under one title. */
export interface BoxesOption extends OptionText {
  kind: "boxes";
  options: readonly SwitchOption[];
}

export interface ButtonsOption extends OptionText {
  kind: "buttons";
  buttons: readonly SettingsButton[];
}

export interface SettingsButton {
  settingButtonName: string;
  /** The button shows that it works for as long as the promise does. The action tells of its own failures. */
  action(): unknown;
  kind?: ButtonKind;
  startEnhancer?: Icon;
}

/** Anything else. With a `title` and no `isWide` it stands at the right end of a usual row, as other controls do. */
export interface ViewOption extends OptionText {
  kind: "view";
  View: ComponentType<{ titleId?: string }>;
  /** The view draws the whole row, up to the edges of the box; title and description only serve the search. */
  isWide?: boolean;
  /** What it writes. */
  alsoResets?: readonly SettingDefinition<any>[];
}

const sources = new ReactiveVar<readonly SettingsSource[]>([], Object.is, "settingsSources");

/** Answers a function that takes them away again, for what can be switched off while the page lives. */
export function addSettings(source: SettingsSource): () => void {
  sources.set([...sources.getNonReactive(), source]);
  return () => sources.set(sources.getNonReactive().filter((each) => each !== source));
}

/** Reactive. */
export const settingsSources = (): readonly SettingsSource[] => sources.get();
