/*
 * Turns one settings option into the row that shows it. `OptionRow` picks a component by the
 * option's `kind`, and the rows that hold a value read it through `readOption` inside
 * `useReactive` and write it through `changeOption`. No row keeps a copy of the value in component
 * state, so a control moves when the reactive read gives something new, not by the click itself.
 * Rows of buttons hold no value and only run their actions.
 */
import type { ReactElement, ReactNode } from "react";
import { Button } from "#client/ui/controls/button.tsx";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { NumberField } from "#client/ui/controls/number_field.tsx";
import { Select } from "#client/ui/controls/select.tsx";
import { SettingRow } from "#client/ui/controls/setting_row.tsx";
import { Switch } from "#client/ui/controls/switch.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import type {
  BoxesOption,
  ButtonsOption,
  SettingsButton,
  SettingsOption,
  SwitchOption,
} from "#client/ui/registries/settings_rows.ts";
import { changeOption, readOption, type ValueOption } from "./option_values.ts";

/** One row of the page. */
export function OptionRow({ option }: { option: SettingsOption }): ReactElement {
  // The first three cases take away the kinds that hold no single value, so `option` narrows to
  // `ValueOption` in the default branch. A new kind that doesn't fit `ValueOption` needs a case of
  // its own here, or the call of `ValueRow` no longer type-checks.
  switch (option.kind) {
    case "boxes":
      return <BoxesRow {...option} />;
    case "buttons":
      return <ButtonsRow {...option} />;
    case "view":
      // A wide view draws its whole row and gets no `titleId`, so it has to label itself. A narrow
      // one is only the control of a `SettingRow` and is given the id of the title that names it.
      return option.isWide ? (
        <div className="border-t first:border-t-0">
          <option.View />
        </div>
      ) : (
        <SettingRow
          title={option.title}
          hint={option.description}
          control={(titleId) => <option.View titleId={titleId} />}
        />
      );
    default:
      return <ValueRow option={option} />;
  }
}

function ValueRow({ option }: { option: ValueOption }): ReactElement {
  // `readOption` gives `unknown`, and the cast lets each control below take the value as its own
  // type. The compiler therefore doesn't check that a choice holds one of its values or that a
  // number option holds a number.
  const value = useReactive(() => readOption(option), [option], "ValueRow") as any;
  const change = (next: unknown) => void changeOption(option, next);
  const control = (titleId: string): ReactNode => {
    // The title stands in `SettingRow`, outside the control, so the id is what ties the two
    // together for screen readers.
    const shared = { "aria-labelledby": titleId, onChange: change };
    switch (option.kind) {
      case "switch":
        return <Switch checked={Boolean(value)} {...shared} />;
      case "choice":
        return <Select options={option.values} value={value} className="min-w-32 shrink-0" {...shared} />;
      case "number":
        return (
          <span className="flex shrink-0 items-center gap-2">
            <NumberField value={value} min={option.min} max={option.max} {...shared} />
            {option.unit}
          </span>
        );
    }
  };
  return <SettingRow title={option.title} hint={option.description} control={control} />;
}

function BoxesRow({ title, description, options }: BoxesOption): ReactElement {
  // Only an explicit `false` hides a box: without `isShown` the call gives `undefined`, which
  // counts as shown. The filter runs inside the reactive function, so that a box can come and go
  // with the settings that `isShown` reads.
  const shown = useReactive(() => options.filter((option) => option.isShown?.() !== false), [options], "BoxesRow");
  return (
    <fieldset className="flex flex-col items-start gap-2 border-t px-4 py-3 text-ui first:border-t-0">
      <legend className="float-left font-medium">{title}</legend>
      {description && <p className="-mt-2 text-sm zq-clr-content-tertiary">{description}</p>}
      {shown.map((option) => (
        <Box key={option.title} option={option} />
      ))}
    </fieldset>
  );
}

/**
 * A component of its own, because it calls a hook and the number of shown boxes can change between
 * renders, which hooks in a loop would not survive.
 */
function Box({ option }: { option: SwitchOption }): ReactElement {
  const isOn = useReactive(() => Boolean(readOption(option)), [option], `multiCheckboxSettings-${option.title}`);
  return <Checkbox checked={isOn} label={option.title} onChange={(next) => void changeOption(option, next)} />;
}

/** Up to two stand beside the text, more of them below it. */
function ButtonsRow({ title, description, buttons }: ButtonsOption): ReactElement {
  // The name doubles as the React key, so two buttons of one row need different names.
  const shown = buttons.map((button) => <SettingButton key={button.settingButtonName} {...button} />);
  const row = <div className="flex flex-wrap gap-2">{shown}</div>;
  if (shown.length <= 2) return <SettingRow title={title} hint={description} control={() => row} />;
  return (
    <div className="border-t px-4 py-3 text-ui first:border-t-0">
      <div className="font-medium">{title}</div>
      {description && <div className="text-sm zq-clr-content-tertiary">{description}</div>}
      <div className="mt-2.5">{row}</div>
    </div>
  );
}

function SettingButton({ settingButtonName, action, kind, startEnhancer }: SettingsButton): ReactElement {
  // The async wrapper makes a promise of what a plain action returns, and a rejection of what it
  // throws, so both kinds of action run the same way.
  const { isLoading, run } = useAsyncAction(async () => action());
  return (
    <Button kind={kind} startEnhancer={startEnhancer} isLoading={isLoading} onClick={run}>
      {settingButtonName}
    </Button>
  );
}
