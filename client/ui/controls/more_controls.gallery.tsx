/*
 * Shows samples of form controls, notices, progress displays and a table on one gallery page. The
 * default export lists the samples, each with a name and a `show` function. The two that need
 * state, `Settings` and `Choices`, are components of their own, while the others return fixed
 * markup. What is chosen in a sample lives in its `useState` and goes nowhere else, so it is back
 * at its start when the sample mounts again.
 */
import { useState } from "react";
import { HorizontalDivider, LabeledDivider } from "../display/divider.tsx";
import { Table } from "../display/table.tsx";
import type { GalleryPage } from "../gallery/gallery_page.ts";
import { AlertTriangleIcon, MoonIcon, OfflineIcon, SunIcon } from "../icons/icons.ts";
import { Avatar } from "./avatar.tsx";
import { Banner, CalloutBox } from "./banner.tsx";
import { Button } from "./button.tsx";
import { NumberField } from "./number_field.tsx";
import { ProgressBar, TenSecondProgressBar } from "./progress_bar.tsx";
import { OptionCard, RadioGroup, RoundCheckIndicator } from "./radio.tsx";
import { SearchableSelect } from "./searchable_select.tsx";
import { Select } from "./select.tsx";
import { SettingGroup, SettingRow } from "./setting_row.tsx";
import { SkeletonBar, SkeletonLoadingBar } from "./skeleton.tsx";
import { Slider } from "./slider.tsx";
import { Switch } from "./switch.tsx";

/**
 * `satisfies` checks the object against `GalleryPage` but keeps its own narrower type. `Settings`
 * and `Choices` can be named here, ahead of their definitions, because function declarations are
 * hoisted.
 */
export default {
  title: "Settings and notices",
  samples: [
    { name: "Settings", show: Settings },
    { name: "One of several", show: Choices },
    {
      name: "Notices",
      // The notices differ in their optional props: with and without a theme, an icon, an action
      // or a label. The empty `onClose` has no state here to change.
      show: () => (
        <div className="flex flex-col gap-2">
          <Banner icon={OfflineIcon} text="You are working without a connection." onClose={() => {}} />
          <Banner
            theme="warning"
            icon={AlertTriangleIcon}
            text="The clock of this computer is 14 hours off."
            action={<Button size="small">Check</Button>}
          />
          <CalloutBox theme="error" icon={AlertTriangleIcon} label="This file could not be read">
            It may have been moved. The notes that you wrote about it are safe.
          </CalloutBox>
          <CalloutBox theme="success">All 42 cards are up to date.</CalloutBox>
        </div>
      ),
    },
    {
      name: "Progress and placeholders",
      // The timed bar counts from its mounting. With `seconds={4}` a reading after one second
      // gives 25, and from four seconds on it gives 100, which also brings up the line of text
      // beneath, since `noWrapper` isn't set.
      show: () => (
        <div className="grid grid-cols-2 items-center gap-6 lg:grid-cols-3">
          <ProgressBar aria-label="Goal" percentage={62} color="success" />
          <TenSecondProgressBar aria-label="Import" seconds={4} />
          <div className="flex flex-col gap-2">
            <SkeletonBar width="70%" />
            <SkeletonBar />
            <SkeletonLoadingBar width="40%" />
          </div>
          <div className="flex items-center gap-2">
            <Avatar name="My notes" />
            <Avatar name="Biology" size={32} />
            <Avatar name="Ada" size={44} />
            <RoundCheckIndicator selected />
            <RoundCheckIndicator selected={false} />
          </div>
          <LabeledDivider />
          <HorizontalDivider />
        </div>
      ),
    },
    {
      name: "Table",
      show: () => (
        <Table>
          <Table.Header>
            <Table.Row>
              <Table.HeaderCell>Day</Table.HeaderCell>
              <Table.HeaderCell>Cards</Table.HeaderCell>
            </Table.Row>
          </Table.Header>
          <Table.Body>
            <Table.Row>
              <Table.Cell>Monday</Table.Cell>
              <Table.Cell>42</Table.Cell>
            </Table.Row>
          </Table.Body>
        </Table>
      ),
    },
  ],
} satisfies GalleryPage;

/**
 * Each row gives `control` a function that receives the id of the row's title and passes it on as
 * `aria-labelledby`, so the visible title names the control. The controls hold no choice
 * themselves: the value comes from the state here, and its setter is handed over directly as
 * `onChange`.
 */
function Settings() {
  // Has to be the `value` of one of the options below, as does "en" for the language.
  const [theme, setTheme] = useState("system");
  const [isOn, setOn] = useState(true);
  // Within the slider's range of 0.5 to 2, and five steps of 0.1 above its lower end.
  const [speed, setSpeed] = useState(1);
  const [language, setLanguage] = useState("en");
  // Stays a whole number from 0 to 999: if "2.5" or "1000" is typed, `NumberField` drops it and
  // shows this value again.
  const [cards, setCards] = useState(30);
  return (
    <SettingGroup title="Look">
      <SettingRow
        title="Theme"
        hint="Follows the computer unless you choose one."
        control={(titleId) => (
          <Select
            aria-labelledby={titleId}
            value={theme}
            onChange={setTheme}
            options={[
              { value: "system", label: "As the computer" },
              { value: "light", label: "Light", artwork: SunIcon },
              { value: "dark", label: "Dark", artwork: MoonIcon },
            ]}
          />
        )}
      />
      <SettingRow
        title="Language"
        control={(titleId) => (
          <SearchableSelect
            aria-labelledby={titleId}
            searchPlaceholder="Search for a language..."
            value={language}
            onChange={setLanguage}
            options={[
              { value: "en", label: "English" },
              { value: "de", label: "Deutsch" },
              { value: "fr", label: "Français" },
            ]}
          />
        )}
      />
      <SettingRow
        title="New cards a day"
        control={(titleId) => (
          <NumberField aria-labelledby={titleId} min={0} max={999} value={cards} onChange={setCards} />
        )}
      />
      <SettingRow
        title="Celebrate the daily goal"
        control={(titleId) => <Switch aria-labelledby={titleId} checked={isOn} onChange={setOn} />}
      />
      <SettingRow
        title="Speed of speech"
        control={(titleId) => (
          <Slider aria-labelledby={titleId} min={0.5} max={2} step={0.1} value={speed} onChange={setSpeed} />
        )}
      />
    </SettingGroup>
  );
}

/**
 * The radio buttons and the cards share one `value`, so a choice in either shows in both: a click
 * on the card "For years" sets "long", which also checks "Whole sentences".
 */
function Choices() {
  // Has to match a radio button's `value` and an entry of the list below; with another string
  // neither side would show a choice.
  const [value, setValue] = useState("short");
  return (
    <div className="grid grid-cols-2 gap-8">
      <RadioGroup.Group aria-label="Answers" value={value} onChange={setValue}>
        <RadioGroup.Button value="short" label="Short answers" hint="A few words" />
        <RadioGroup.Button value="long" label="Whole sentences" />
      </RadioGroup.Group>
      <div className="flex flex-col gap-2">
        {["short", "long"].map((each) => (
          <OptionCard
            key={each}
            title={each === "short" ? "Until the exam" : "For years"}
            subtitle={each === "short" ? "More cards a day, none afterwards" : "Longer and longer pauses"}
            rightSideInfo={each === "short" ? "18 a day" : "6 a day"}
            isSelected={value === each}
            onSelect={() => setValue(each)}
          />
        ))}
      </div>
    </div>
  );
}
