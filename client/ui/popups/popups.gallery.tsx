/*
 * Offers samples of menus, popups, dialogs and toasts for the gallery, with made-up content. The
 * default export lists them, and each `show` gives the elements of one sample. Their buttons call
 * the same functions as the rest of the program, so what they open lands in the shared popup hosts
 * and the shared list of toasts. Nothing is stored or deleted: an action ends in a toast or a
 * closed popup.
 */
import { useState } from "react";
import { Button, IconButton } from "../controls/button.tsx";
import { lazyComponent } from "../controls/lazy_component.ts";
import { TextField } from "../controls/text_field.tsx";
import { FocusContext } from "../focus/focus_id.ts";
import type { GalleryPage } from "../gallery/gallery_page.ts";
import {
  Heading1Icon,
  Heading2Icon,
  Heading3Icon,
  OpenInOtherPaneIcon,
  PinIcon,
  SidebarMoreIcon,
  TrashIcon,
} from "../icons/icons.ts";
import { confirmUser } from "./confirm_user.tsx";
import { showContextMenu } from "./context_menu.tsx";
import { FocusablePopup } from "./focusable_popup.tsx";
import { HoverPopup } from "./hover_popup.tsx";
import { runWithLoadingSpinnerPopup } from "./loading_popup.tsx";
import { Menu, type MenuEntry } from "./menu.tsx";
import { closePopup, setPopupContent } from "./popup_hosts.ts";
import { PopupWithTrigger } from "./popup_with_trigger.tsx";
import { SuggestionList } from "./suggestion_list.tsx";
import { toast } from "./toast.ts";

/**
 * Shared by both menus and the right click, so a change here shows in all three. Just the first
 * entry has an action; the others are there for their kinds: disabled, with a submenu and a
 * heading, a divider, dangerous.
 */
const options: MenuEntry[] = [
  {
    label: "Open in other pane",
    artwork: OpenInOtherPaneIcon,
    shortcut: "Mod+Shift+O",
    action: () => toast.info("Opened"),
  },
  { label: "Pin", artwork: PinIcon, disabled: true },
  {
    label: "Turn into",
    options: [
      { heading: "Headings" },
      { label: "Heading 1", artwork: Heading1Icon, shortcut: "Mod+Alt+1" },
      { label: "Heading 2", artwork: Heading2Icon, shortcut: "Mod+Alt+2" },
      { label: "Heading 3", artwork: Heading3Icon, shortcut: "Mod+Alt+3" },
    ],
  },
  "divider",
  { label: "Delete", artwork: TrashIcon, isDangerous: true, shortcut: "Delete" },
];

/**
 * `satisfies` checks the shape of the page and still keeps the exact type of what is written here.
 */
export default {
  title: "Popups",
  samples: [
    {
      name: "Menus",
      // The third button has no `Menu` around it: it hands its event and the same entries to
      // `showContextMenu`.
      show: () => (
        <div className="flex items-center gap-3">
          <Menu options={options}>
            <Button data-test="open-menu">Document</Button>
          </Menu>
          <Menu options={options} placement="bottom-end">
            <IconButton icon={SidebarMoreIcon} label="More" />
          </Menu>
          <button
            type="button"
            onContextMenu={(event) => showContextMenu(event, options)}
            className="rounded-md border border-dashed px-6 py-3 text-ui zq-clr-content-secondary"
          >
            Right click
          </button>
        </div>
      ),
    },
    {
      name: "Beside a trigger",
      // `PopupWithTrigger` makes its content while it is open and drops it on closing, so a name
      // typed there is gone when the popup opens again.
      show: () => (
        <div className="flex gap-3">
          <PopupWithTrigger className="p-3" aria-label="Folder" renderContent={() => <NewFolder />}>
            <Button>On a click</Button>
          </PopupWithTrigger>
          <HoverPopup className="p-3" renderContent={() => "Six cards, two of them due"}>
            <Button>On resting</Button>
          </HoverPopup>
          <FocusablePopup focusId={[{ type: FocusContext.Popup }]} className="p-3" renderContent={() => <NewFolder />}>
            <Button>On the focus</Button>
          </FocusablePopup>
        </div>
      ),
    },
    { name: "Suggestions while typing", show: Suggestions },
    {
      name: "Dialogs",
      // "Dialog" and "Failing content" both use the global host, so one would replace the other.
      // "Create" closes without a question, since none was set, gives the focus back and does not
      // count as cancelled. The long task is a promise that resolves after 2000 ms.
      show: () => (
        <div className="flex gap-3">
          <Button
            data-test="open-question"
            onClick={async () => {
              // The handler waits here until the user has answered; the result tells whether it
              // was accepted.
              const isAccepted = await confirmUser("Delete 12 notes?", {
                hint: "Cards made from them go too. You can take it back with Ctrl Z.",
                acceptButtonLabel: "Delete",
                buttonKind: "danger",
              });
              // A refusal ends without a message. The toast has no `autoClose`, so it stays the
              // 4000 ms of its kind, and "Undo" merely shows another toast.
              if (isAccepted)
                toast.success("12 notes deleted", { action: { label: "Undo", run: () => toast.info("Back") } });
            }}
          >
            Question
          </Button>
          <Button
            data-test="open-dialog"
            onClick={() =>
              setPopupContent(<NewFolder />, {
                title: "New folder",
                footer: (
                  <Button kind="primary" onClick={() => closePopup(true)}>
                    Create
                  </Button>
                ),
              })
            }
          >
            Dialog
          </Button>
          <Button
            onClick={() =>
              runWithLoadingSpinnerPopup("Reading 1,284 notes…", () => new Promise((r) => setTimeout(r, 2000)))
            }
          >
            Long task
          </Button>
          <Button onClick={() => setPopupContent(<Missing />, { title: "Import", size: "sm" })}>Failing content</Button>
        </div>
      ),
    },
    {
      name: "Messages",
      // `as const` keeps the four words as literal types, so that `kind` can index both `toast`
      // and `texts`. No id is given, so each click adds a toast instead of replacing one; a fifth
      // pushes out the oldest, as four are shown at once.
      show: () => (
        <div className="flex gap-3">
          {(["info", "success", "warning", "error"] as const).map((kind) => (
            <Button key={kind} data-test={`toast-${kind}`} onClick={() => toast[kind](texts[kind])}>
              {kind}
            </Button>
          ))}
        </div>
      ),
    },
  ],
} satisfies GalleryPage;

/**
 * Given to `show` as it is. It uses a hook, so it may run only while React renders.
 */
function Suggestions() {
  // Just the pointer moves the mark here: no text field stands beside the list to pass on arrow
  // keys.
  const [activeIndex, setActiveIndex] = useState(0);
  // All three have the same group, so the heading stands once, above the first. The array is new
  // at each render, so the list's effect that scrolls the marked row into view runs each time too.
  const suggestions = [
    { id: "h1", group: "Headings", label: "Heading 1", artwork: Heading1Icon, shortcut: "Mod+Alt+1" },
    { id: "h2", group: "Headings", label: "Heading 2", artwork: Heading2Icon, shortcut: "Mod+Alt+2" },
    { id: "h3", group: "Headings", label: "Heading 3", artwork: Heading3Icon, shortcut: "Mod+Alt+3" },
  ];
  return (
    <div className="w-80 rounded-md zq-clr-background-elevated text-ui shadow-50">
      <SuggestionList
        aria-label="Commands"
        suggestions={suggestions}
        activeIndex={activeIndex}
        onActivate={setActiveIndex}
        onChoose={(index) => toast.info(suggestions[index].label)}
      />
    </div>
  );
}

/**
 * The loader rejects whenever it is called, like an import whose code cannot be fetched. It is
 * made once, outside any component, so its identity stays the same between renders.
 */
const Missing = lazyComponent<object>(() => Promise.reject(new Error("The code is not there")));

/**
 * Each place that shows it has a name of its own, which goes nowhere: "Create" does not read it.
 */
function NewFolder() {
  const [name, setName] = useState("");
  return <TextField label="Name" placeholder="Biology" value={name} onChange={setName} />;
}

/**
 * One text for each kind of toast, looked up by that kind. It may stand below its use because it
 * is read on a click, when the module has long been evaluated.
 */
const texts = {
  info: "Exported 42 cards",
  success: "Backup restored",
  warning: "This folder is empty",
  error: "The file could not be read. Check that it still exists.",
};
