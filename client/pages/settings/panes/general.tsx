/*
 * Builds the groups of the general pane: look, dates, language, sidebar and spell check. Options
 * with only a `setting` are read and written as they are; where the stored value isn't what the
 * control shows, `valueReactive` translates on reading and, in some rows, `onChange` on writing.
 * `alsoResets` names the settings that a row or its view writes by itself, since a reset can't
 * find them otherwise. Views and buttons hand over to components and functions elsewhere.
 */
import type { ReactElement } from "react";
import { firstDayOfWeek, translate } from "#client/runtime/translate.ts";
import { CUSTOM_FORMAT } from "#client/settings/date_format.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { settingsTable } from "#client/settings/settings_table.ts";
import { weekStartsOnMonday } from "#client/settings/week_setting.ts";
import { syncStatusOf } from "#client/storage/sync/sync_status.ts";
import { settingsPage } from "#client/ui/needs.ts";
import { choice, type SettingsGroup } from "#client/ui/registries/settings_rows.ts";
import { globalRTLMode } from "#client/window/language/interface_language.ts";
import { SpellCheckLanguages } from "#client/window/language/spell_check_languages.tsx";
import { openCustomStyles } from "#client/window/screen/custom_css.ts";
import { changeTextSize } from "#client/window/screen/text_size.ts";
import { CustomizeSidebarButton } from "#client/window/sidebar/sidebar_customization.tsx";
import { sidebarLinkSettings } from "#client/window/sidebar/sidebar_links.tsx";
import { syncingIndicatorDot } from "#client/window/sync_status/sync_dot.tsx";
import { Env, webAppBaseUrl } from "#libs/shared/env.ts";
import { pageBridge } from "#libs/shared/page_bridge.ts";
import { DateFormatChoice, DatePatternField } from "./date_format_rows.tsx";
import { InterfaceLanguageChoice } from "./interface_language_choice.tsx";

/**
 * Setting objects rather than values: the same object serves a row for reading, writing and
 * resetting.
 */
const {
  darkMode,
  dateFormatting,
  dateFormattingCustom,
  enableTabs,
  enableTodoPage,
  previewZibOnHover,
  sidebarConfiguration,
} = settingsTable;

/** Phones have neither tabs nor a pointer that could rest somewhere. */
const isOnComputer = () => !Env.mobile.mode.isPhone;

/**
 * The titles are translated when this is called, but each `isShown` is a function, so whether a
 * row shows can be decided later and again.
 */
export function generalSettings(): SettingsGroup[] {
  return [
    {
      key: "look",
      title: translate("Look"),
      options: [
        choice({
          title: translate("Theme"),
          description: translate("Like the system, it may change with the time of day."),
          keywords: translate("dark mode light night appearance colors black white"),
          setting: darkMode,
          values: [
            { value: "system", label: translate("Like the system") },
            { value: "light", label: translate("Light") },
            { value: "dark", label: translate("Dark") },
          ],
        }),
        {
          kind: "buttons",
          title: translate("Text size"),
          description: translate("Everything in the window grows and shrinks with it."),
          keywords: translate("zoom font bigger"),
          // The row is left out where there is no page bridge. It names no setting, so a reset of
          // these groups doesn't touch the text size.
          isShown: () => pageBridge() !== undefined,
          buttons: [
            { settingButtonName: translate("Smaller"), action: () => changeTextSize(-1) },
            { settingButtonName: translate("Larger"), action: () => changeTextSize(1) },
          ],
        },
        {
          kind: "switch",
          title: translate("Preview references on hover"),
          isShown: isOnComputer,
          description: translate("Rest the pointer on a reference to see what it leads to."),
          keywords: translate("popup link tooltip"),
          // The setting holds words, not a boolean. Anything but "never" shows as on, also when
          // nothing is stored.
          valueReactive: () => previewZibOnHover.get() !== "never",
          // This row has no `setting`, because `changeOption` would then write the bare `true` or
          // `false` into it. Switching off and on again always ends at "queue-and-editor", even if
          // another word stood there before.
          onChange: (isOn) => previewZibOnHover.set(isOn ? "queue-and-editor" : "never", NOT_FOR_UNDO),
          alsoResets: [previewZibOnHover],
        },
        {
          kind: "switch",
          title: translate("Tabs"),
          isShown: isOnComputer,
          description: translate("A row above your notes, for several documents at once."),
          keywords: translate("tab bar windows"),
          // Only a stored `false` turns the switch off, so tabs show as on as long as nothing is
          // chosen. A plain `setting` would pass `undefined` through `Boolean` and show it as off.
          valueReactive: () => enableTabs.get() !== false,
          // The write is done here because the option has no `setting`; for the same reason
          // `alsoResets` has to name it.
          onChange: (isOn) => enableTabs.set(isOn, NOT_FOR_UNDO),
          alsoResets: [enableTabs],
        },
        {
          kind: "buttons",
          title: translate("Custom CSS"),
          description: translate("Your own styles: each line or code block of a page that you write."),
          keywords: translate("theme colors fonts design"),
          buttons: [{ settingButtonName: translate("Open page"), action: openStyles }],
        },
      ],
    },
    {
      key: "dates",
      title: translate("Dates"),
      options: [
        {
          kind: "view",
          title: translate("How dates are written"),
          description: translate("Also in the titles of your daily notes."),
          keywords: translate("date format day month year calendar"),
          View: DateFormatChoice,
          alsoResets: [dateFormatting, dateFormattingCustom],
        },
        {
          kind: "view",
          title: translate("Your own pattern"),
          description: translate("D is the day, M the month, Y the year: D.M.YYYY"),
          keywords: translate("custom date format"),
          // The field has a use only while the choice above stands at the own pattern. That row
          // resets both date settings, so this one lists none, and the pattern is reset even while
          // its field is hidden.
          isShown: () => dateFormatting.get() === CUSTOM_FORMAT,
          View: DatePatternField,
        },
        {
          kind: "switch",
          title: translate("Weeks begin on Monday"),
          description: translate("In every calendar. Otherwise they begin on Sunday."),
          keywords: translate("first day of the week sunday"),
          setting: weekStartsOnMonday,
          // As long as nothing is chosen, the region counts.
          valueReactive: () => weekStartsOnMonday.get() ?? firstDayOfWeek() === 1,
        },
      ],
    },
    {
      key: "language",
      title: translate("Language"),
      options: [
        {
          kind: "view",
          title: translate("Interface Language"),
          description: translate("Changing the interface language will restart the app."),
          keywords: translate("translation english"),
          // Translations come from the web application.
          isShown: () => webAppBaseUrl !== "",
          View: InterfaceLanguageChoice,
        },
        {
          kind: "switch",
          title: translate("Right to left"),
          description: translate("For Arabic, Hebrew and other scripts that run that way."),
          keywords: translate("rtl direction layout arabic hebrew"),
          setting: globalRTLMode,
          // As long as nothing is chosen, the switch shows the direction that the document has.
          // With `??`, a stored `false` stays off even in a document that runs right to left.
          // `document.dir` is a plain DOM property, so a change of it alone doesn't make the row
          // read again.
          valueReactive: () => globalRTLMode.get() ?? document.dir === "rtl",
        },
      ],
    },
    {
      key: "sidebar",
      title: translate("Sidebar"),
      options: [
        {
          kind: "view",
          title: translate("Customize Sidebar"),
          description: translate("Choose which links show in the sidebar, and in what order."),
          keywords: translate("links hide order menu"),
          View: CustomizeSidebarButton,
          alsoResets: [sidebarLinkSettings.order, sidebarLinkSettings.hidden],
        },
        choice({
          title: translate("Documents in the sidebar"),
          description: translate("The page “All notes” always has all of them."),
          keywords: translate("pinned folders tree list hide"),
          setting: sidebarConfiguration,
          values: [
            { value: "pinned_and_unpinned", label: translate("All") },
            { value: "only_pinned", label: translate("Pinned ones") },
            { value: "draft_finished_pinned", label: translate("All, finished ones apart") },
          ],
        }),
        {
          kind: "switch",
          title: translate("Sync status"),
          description: translate("A dot at the top tells whether your notes are synced."),
          keywords: translate("syncing indicator cloud connection"),
          // An `undefined` status hides the row, as there is then nothing that the dot could tell.
          // The stored choice isn't changed by that.
          isShown: () => syncStatusOf() !== undefined,
          setting: syncingIndicatorDot,
        },
        {
          kind: "switch",
          title: translate("To-dos page"),
          description: translate("Lists the to-dos of all notes."),
          keywords: translate("tasks todo list"),
          setting: enableTodoPage,
        },
      ],
    },
    {
      // Last, as the list of languages takes a moment.
      key: "spelling",
      title: translate("Spell check"),
      options: [
        {
          kind: "view",
          title: translate("Spell check"),
          keywords: translate("spelling dictionary language typos"),
          View: SpellCheck,
          isWide: true,
        },
      ],
    },
  ];
}

async function openStyles(): Promise<void> {
  // The settings page is closed first, and the wait matters: the page of styles opens only once
  // closing has finished. If closing fails, the styles aren't opened, and the error goes to the
  // button's action.
  await settingsPage().close();
  await openCustomStyles();
}

/**
 * A wide view gets no `SettingRow` around it, so this wrapper adds the padding that the list of
 * languages would otherwise lack. It takes no `titleId`, as wide views aren't given one.
 */
function SpellCheck(): ReactElement {
  return (
    <div className="px-4 py-3">
      <SpellCheckLanguages />
    </div>
  );
}
