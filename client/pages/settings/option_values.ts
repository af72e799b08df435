/*
 * Reads, writes and resets the values behind settings options, whether an option keeps its value
 * in a `setting`, behind its own `valueReactive` and `onChange`, or both. A reset flattens the
 * groups into pairs of setting and default through `settingsOf`, then writes them together.
 */
import { NOT_FOR_UNDO, type SettingDefinition } from "#client/settings/setting_definition.ts";
import type {
  ChoiceOption,
  NumberOption,
  SettingsGroup,
  SettingsOption,
  SwitchOption,
} from "#client/ui/registries/settings_rows.ts";

export type ValueOption = SwitchOption | ChoiceOption | NumberOption;

/** Reactive. */
export function readOption(option: ValueOption): unknown {
  const { setting, valueReactive } = option;
  // This goes before `setting`, so an option with both can store one thing and show another, such
  // as a fallback while nothing is stored.
  if (valueReactive) return valueReactive();
  if (setting) return setting.get();
  console.error("no value for setting", option);
  throw new Error("No value for setting");
}

export async function changeOption(option: ValueOption, value: unknown): Promise<void> {
  const { beforeChange, onChange, setting } = option as ChoiceOption;
  // A falsy answer stops the change before anything is written. `onChange` comes last, after the
  // write has settled, and doesn't run if that write fails.
  if (beforeChange && !(await beforeChange(value))) return;
  await setting?.set(value, NOT_FOR_UNDO);
  await onChange?.(value);
}

/** Each setting behind the rows is as if it had never been chosen. */
export async function resetOptions(groups: readonly SettingsGroup[]): Promise<void> {
  // Neither `beforeChange` nor `onChange` runs on a reset, so a value kept only behind `onChange`
  // stays unless its setting is in `alsoResets`.
  const resets = groups.flatMap(({ options }) => options.flatMap(settingsOf));
  await Promise.all(resets.map(({ setting, value }) => setting.set(value, NOT_FOR_UNDO)));
}

interface Reset {
  setting: SettingDefinition<any>;
  value: unknown;
}

/** All that a row writes, with what it is by default. */
export function settingsOf(option: SettingsOption): Reset[] {
  if (option.kind === "boxes") return option.options.flatMap(settingsOf);
  if (option.kind === "buttons") return [];
  const others = (option.alsoResets ?? []).map((setting) => ({ setting, value: setting.defaultValue }));
  if (option.kind === "view" || !option.setting) return others;
  const { defaultValue, setting } = option;
  // With `??`, a row's own default of `false` or 0 still wins over that of the setting.
  return [{ setting, value: defaultValue ?? setting.defaultValue }, ...others];
}
