/*
 * Lays out the basic controls side by side, one sample for each group, so that their kinds, sizes
 * and states can be compared. Samples without state are written in place, while those that respond
 * to input are functions below with hooks of their own. Within each of these, one piece of state
 * drives several controls, so a change in one shows in the others.
 */
import { useState } from "react";
import type { GalleryPage } from "../gallery/gallery_page.ts";
import {
  LayersIcon,
  NotesIcon,
  PanelLeftIcon,
  PlusIcon,
  SidebarMoreIcon,
  SidebarSearchIcon,
  TrashIcon,
} from "../icons/icons.ts";
import { Button, IconButton } from "./button.tsx";
import { Checkbox } from "./checkbox.tsx";
import { EmptyState } from "./empty_state.tsx";
import { KeyHint } from "./key_hint.tsx";
import { SegmentedControl } from "./segmented_control.tsx";
import { CenteredSpinner, Spinner } from "./spinner.tsx";
import { Switch } from "./switch.tsx";
import { TextArea, TextField } from "./text_field.tsx";
import { Tooltip } from "./tooltip.tsx";

/**
 * `satisfies` checks the shape of the page without widening the type of what is exported.
 */
export default {
  title: "Controls",
  samples: [
    {
      name: "Buttons",
      // A button without a `kind` is an outline one. The loading button keeps its full strength
      // and can still be focused, whereas the disabled one fades and cannot.
      show: () => (
        <div className="flex flex-wrap items-center gap-2">
          <Button kind="primary" startEnhancer={PlusIcon}>
            New document
          </Button>
          <Button startEnhancer={LayersIcon}>Practice 6</Button>
          <Button kind="quiet">Not now</Button>
          <Button kind="danger" startEnhancer={TrashIcon}>
            Delete 12 notes
          </Button>
          <Button isLoading>Exporting</Button>
          <Button disabled>Not possible</Button>
          <Button kind="primary" shortcut="Mod+Enter">
            Save
          </Button>
        </div>
      ),
    },
    {
      name: "Sizes",
      // Heights should line up in a row: medium and large icon buttons are as high as buttons with
      // words, 30 and 36 pixels, but a small one is 24 beside 26. The backslash in the shortcut
      // needs no second one, since JSX attributes know no such escapes.
      show: () => (
        <div className="flex items-center gap-2">
          <Button size="small">Small</Button>
          <Button>Medium</Button>
          <Button size="large" kind="primary">
            Large
          </Button>
          <IconButton size="small" icon={SidebarMoreIcon} label="More" />
          <IconButton icon={PanelLeftIcon} label="Hide the sidebar" shortcut="Mod+\" />
          <IconButton icon={PanelLeftIcon} label="Sidebar" isActive />
          <IconButton size="large" icon={SidebarMoreIcon} label="More" />
        </div>
      ),
    },
    { name: "Fields", show: Fields },
    { name: "Choices", show: Choices },
    { name: "Segments", show: Segments },
    {
      name: "Keys, tooltip and spinners",
      // The narrow box gives the centred spinner a width of its own within the row.
      show: () => (
        <div className="flex items-center gap-4">
          <KeyHint keys="Mod+P" />
          <KeyHint keys="Space" />
          <Tooltip label="Search" shortcut="Mod+P">
            <Button startEnhancer={SidebarSearchIcon}>Rest here</Button>
          </Tooltip>
          <Spinner size="small" />
          <Spinner />
          <Spinner size="large" />
          <div className="w-32">
            <CenteredSpinner />
          </div>
        </div>
      ),
    },
    {
      name: "Empty state",
      // The children are a sentence with a key hint in its middle, to show that the text can hold
      // elements.
      show: () => (
        <EmptyState
          icon={NotesIcon}
          title="Nothing here yet"
          action={
            <Button kind="primary" startEnhancer={PlusIcon}>
              New document
            </Button>
          }
        >
          Press <KeyHint keys="Mod+N" /> and write the first line.
        </EmptyState>
      ),
    },
  ],
} satisfies GalleryPage;

/**
 * Shows fields with a label, a hint, an error, an icon and content at the end.
 */
function Fields() {
  // Shared by the name, the search and the note: what is typed into one appears in all three.
  const [text, setText] = useState("");
  // The field with the error ignores typing: its value is fixed, so React puts "twelve" back and
  // the error stays in view.
  return (
    <div className="grid grid-cols-2 items-start gap-4">
      <TextField
        label="Name"
        placeholder="Cell biology"
        value={text}
        onChange={setText}
        hint="You can change it later."
      />
      <TextField label="Cards a day" value="twelve" onChange={() => {}} error="Write a number." />
      <TextField
        aria-label="Search"
        icon={SidebarSearchIcon}
        placeholder="Search notes"
        value={text}
        onChange={setText}
        endContent={<KeyHint keys="Escape" />}
      />
      <TextArea aria-label="Note" placeholder="What to look at again" value={text} onChange={setText} />
    </div>
  );
}

/**
 * Shows checkboxes and switches in both positions at once.
 */
function Choices() {
  // The second of each pair shows the opposite and turns what it reports around before storing it.
  // At first "Shuffle" is off; a click reports true, stores false, and so flips the other three as
  // well. "Always on" takes no part.
  const [isOn, setOn] = useState(true);
  return (
    <div className="flex flex-wrap items-start gap-x-8 gap-y-3 text-ui">
      <Checkbox checked={isOn} onChange={setOn} label="Show answers at once" hint="Also on new cards" />
      <Checkbox checked={!isOn} onChange={(checked) => setOn(!checked)} label="Shuffle" />
      <Checkbox checked disabled onChange={() => {}} label="Always on" />
      <Switch aria-label="Sounds" checked={isOn} onChange={setOn} />
      <Switch aria-label="Sounds" checked={!isOn} onChange={(checked) => setOn(!checked)} />
    </div>
  );
}

/**
 * Shows the same segments in four themes, one below the other.
 */
function Segments() {
  // Has to be the `value` of one of the segments. All four controls share it, so a choice in one
  // moves the others too.
  const [value, setValue] = useState("week");
  // One label is longer than the rest and one segment is disabled, so that uneven widths and the
  // faded state can be seen in each theme.
  const segments = [
    { value: "day", label: "Day" },
    { value: "week", label: "Week" },
    { value: "month", label: "Whole month" },
    { value: "year", label: "Year", disabled: true },
  ];
  // `as const` keeps the theme names as literals; as plain strings they would not fit a `theme`
  // that takes certain names only.
  return (
    <div className="flex max-w-[420px] flex-col gap-3">
      {(["basic", "pill", "primary", "clean_primary_inline"] as const).map((theme) => (
        <SegmentedControl key={theme} theme={theme} segments={segments} value={value} onSelect={setValue} />
      ))}
    </div>
  );
}
