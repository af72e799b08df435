/*
 * Declares the built-in powerups in one literal table and derives the exported lookups from it:
 * codes by name, slot codes by powerup and slot name, and display names, options and slot
 * definitions by code. The table keeps its literal types, so a code looked up by name is known to
 * the compiler as that exact string. Defaults are filled in while the option and slot maps are
 * built, so whoever needs effective values has to ask the maps. All of it is computed once when
 * the module loads, and the order matters: shared fragments, table, entries, then lookups.
 */
import { type HighlightColorName, HighlightColorNumbers } from "./highlight_colors.ts";
import { FieldLocation, FieldType, SelectSourceType } from "./stored_codes.ts";

/** A powerup is a kind that a Zib can carry, like a built-in tag: a document, a to-do, a deck. An absent option counts as false. */
export interface PowerupOptions {
  /** It comes along when content of a shared article is imported. */
  allowImportFromArticle?: boolean;
  /** It reaches the whole subtree. */
  applyRecursively?: boolean;
  /** Only an explicit false keeps instances out of backlinks. */
  canShowInstancesInBacklinks?: boolean;
  /**
   * Set, among others, for kinds whose slots describe one particular thing, such as UploadedFile,
   * Link, Video and AudioRecording, but also for Divider and Columns, which have no slots. It does
   * not follow from `singletonKeySlotCode`: Link has both, while DailyDocument and Website have a
   * singleton key without this. No default is filled in, so an absent value stays undefined in
   * `builtInPowerupOptions`; test for truthiness, not for `=== false`.
   */
  dontAllowMergingInstances?: boolean;
  /**
   * Set on BulletWithAnAlias, MultiLineCard and Image. None of them also sets
   * `dontAllowMergingInstances`, so this is about the tags when a merge takes place and does not
   * rule the merge out. Keep the two apart when a new powerup needs one of them.
   */
  dontChangeTagsOnMerge?: boolean;
  /**
   * Set on PDFHighlight and PDFHighlightSection, but not on HTMLHighlight, AudioHighlight,
   * VideoHighlight or WebHighlight. Code that treats the highlight kinds alike therefore has to
   * ask for this option and cannot infer it from one of them.
   */
  dontDisplayBullet?: boolean;
  dontShowAutomaticSearchPortals?: boolean;
  /**
   * Among the options Calendar alone sets this. Slots have a flag of the same name, and nothing
   * here copies one to the other: the slots of Calendar do not carry it, and a slot such as the
   * URL of Link carries it while its powerup does not. A change for a whole powerup and its slots
   * has to be made in both places.
   */
  dontShowInHiddenChildrenLists?: boolean;
  /** One Zib stands for the powerup itself. */
  hasPowerupZib?: boolean;
  hideTagByDefault?: boolean;
  /**
   * Set on List, MultipleChoice and Callout. MultiLineCard, whose options otherwise look like
   * those of List, has `dontChangeTagsOnMerge` instead, and no entry has both. Choose between the
   * two with care when adding a kind of line, because they describe different outcomes of a merge.
   */
  onlyMoveTypeParentWhenMergeWithSibling?: boolean;
  /** Users can neither apply nor remove it by hand. */
  onlyProgrammaticTagging?: boolean;
  /** The slot that makes an instance unique. */
  singletonKeySlotCode?: string;
}

/** A named value that the powerup gives to its instances. */
export interface PowerupSlotDefinition {
  code: string;
  /**
   * A display name, which may differ from the key in the table: `Calendar.EndDate` is called
   * "Repeat Until" and `Document.DeprecatedSource` is called "Source". No lookup in this module
   * goes by it, so it need not be unique, and changing it leaves `PowerupSlotCodes` as it was.
   */
  name: string;
  /** Not offered as a property of instances. */
  hidden: boolean;
  /**
   * Maps a name for use in code to a value, and the two can differ: for the sort direction,
   * DESCENDING stands for "DESC". `defaultEnumValue` repeats the value side, as in "ASC", while
   * `enumValueTinygraphIntegerIds` is keyed by the name side, as in ACTIVE: 1. Both are typed
   * loosely, so the compiler does not notice a default that is missing from the list or a number
   * under an unknown name. The numbers do not follow the order of the list either: for Deck,
   * UPCOMING_EXAM comes first here and has 4.
   */
  enumValues?: Record<string, string>;
  /** What counts when no value is stored. */
  defaultEnumValue?: string;
  /** The numbers by which the graph index keeps the values. */
  enumValueTinygraphIntegerIds?: Record<string, number>;
  /**
   * Concerns the value of the slot, as `onlyProgrammaticTagging` concerns the powerup itself, and
   * neither implies the other. Highlight may be applied by hand although its Color has this flag;
   * Deck is tagged by the program alone although none of its slots has it. A new slot that users
   * must not edit needs the flag of its own, whatever its powerup says.
   */
  onlyProgrammaticModifying?: boolean;
  /** Exports without texts keep this one. */
  allowInNoTextGraphExport?: boolean;
  /**
   * Applies to this one slot. It is independent of `hidden`: the Message of EditLater is offered
   * as a property and still has this flag. It can also differ between slots of the same powerup,
   * as with Link, where URL, Title and FileURL have it while Theme and ReadPercent do not.
   */
  dontShowInHiddenChildrenLists?: boolean;
  tagAsSlot?: boolean;
  /**
   * The slots that set this leave `hidden` out, so they also end up with `hidden: true`. It is
   * still not the same thing, since many hidden slots lack it: for Link, URL and FileURL have it,
   * FontSize and LastReadDate do not. Nor does it go with `onlyProgrammaticModifying` in every
   * case, as the Template of Collections shows, which has this flag alone.
   */
  hideSlotOnPowerupPage?: boolean;
  canQueryInSearchPortals?: boolean;
  /**
   * Set for the Status of a Deck and, through `ofExam`, for its exam slots. These same slots have
   * `allowInNoTextGraphExport`, so a value can be kept in an export without texts and still stay
   * out of a shared article. The two flags cover different ways out of the knowledge base, and a
   * new slot needs a decision on each.
   */
  dontPublishToSharedArticle?: boolean;
  fieldType?: FieldType;
  fieldLocation?: FieldLocation;
  /**
   * Where a select field takes its choices from when it has no fixed list. The Topics of Deck use
   * it: a MULTI_SELECT without `enumValues`, whose source is AnyZib. The single selects of the
   * table have `enumValues` instead and leave this out.
   */
  selectSourceType?: SelectSourceType;
}

/**
 * The shape that `satisfies` checks the table against, and to which `entries` is widened
 * afterwards. It is looser than the exported types: options, slots and `hidden` may be missing,
 * because the maps at the end supply what is needed. A misspelt option or slot field in the table
 * is a compile error thanks to this check, while the literal types of the entries are kept.
 */
interface BuiltInPowerup {
  /**
   * Has to be unique in the whole table, because the maps for names and options are keyed by it;
   * of two equal codes the later entry would win without any error. "imd" is taken as well, by
   * `ImportedDocument`, which stands outside the table. A code should not contain a dot, which
   * separates powerup and slot in the keys of `builtInPowerupSlots`. Codes cannot be derived from
   * names: PDFHighlight has "n" and Link has "b".
   */
  code: string;
  /**
   * Shown instead of the key, and may differ from it: Header is "Heading", UsedAsTag is "Tags". It
   * reaches the outside through `builtInPowerupNames` and is not used as a key by any lookup here,
   * so it can change without touching codes.
   */
  name: string;
  /**
   * May be missing, as for Emoji. Spreading undefined adds nothing, so such a powerup gets just
   * the three defaults: it is imported from articles, has no Zib of its own and hides its tag.
   */
  options?: PowerupOptions;
  slots?: Record<string, Omit<PowerupSlotDefinition, "hidden"> & { hidden?: boolean }>;
}

/** RED: "Red", and so on. */
const highlightColors = Object.fromEntries(
  Object.values(HighlightColorNumbers).map((name) => [name.toUpperCase(), name]),
) as { [Name in HighlightColorName as Uppercase<Name>]: Name };

/** What somebody plans for an exam is nothing for the readers of the notes. */
const ofExam = { allowInNoTextGraphExport: true, dontPublishToSharedArticle: true } as const;

/**
 * The built-in powerups with their slots. Codes are stored on Zibs and never change. Left out here and filled in by
 * `builtInPowerupOptions` and `builtInPowerupSlots`: a powerup is imported from articles, has no Zib of its own and hides
 * its tag; a slot is hidden.
 */
const powerups = {
  Highlight: {
    code: "h",
    name: "Highlight",
    options: { dontShowAutomaticSearchPortals: true },
    slots: {
      Color: {
        code: "c",
        name: "Color",
        onlyProgrammaticModifying: true,
        allowInNoTextGraphExport: true,
        enumValues: highlightColors,
        defaultEnumValue: "Orange",
      },
    },
  },
  AIGeneratedFlashcardSection: {
    code: "aigfs",
    name: "AI Generated Flashcard Section",
    options: { dontShowAutomaticSearchPortals: true },
  },
  Header: {
    code: "r",
    name: "Heading",
    options: { dontShowAutomaticSearchPortals: true },
    slots: {
      Size: {
        code: "s",
        name: "Size",
        onlyProgrammaticModifying: true,
        allowInNoTextGraphExport: true,
        enumValues: { H1: "H1", H2: "H2", H3: "H3", H4: "H4", H5: "H5", H6: "H6" },
        defaultEnumValue: "H1",
      },
    },
  },
  DailyDocument: {
    code: "d",
    name: "Daily Document",
    options: { hasPowerupZib: true, hideTagByDefault: false, onlyProgrammaticTagging: true, singletonKeySlotCode: "d" },
    slots: {
      Timestamp: {
        code: "s",
        name: "Timestamp",
        onlyProgrammaticModifying: true,
        allowInNoTextGraphExport: true,
        dontShowInHiddenChildrenLists: true,
      },
      Date: {
        code: "d",
        name: "Date String",
        onlyProgrammaticModifying: true,
        allowInNoTextGraphExport: true,
        dontShowInHiddenChildrenLists: true,
      },
    },
  },
  EditLater: {
    code: "e",
    name: "Edit Later",
    options: { hasPowerupZib: true },
    slots: {
      Message: {
        code: "m",
        name: "Message",
        hidden: false,
        dontShowInHiddenChildrenLists: true,
        tagAsSlot: true,
        fieldType: FieldType.TEXT,
        fieldLocation: FieldLocation.LABEL,
      },
    },
  },
  AutoSort: {
    code: "a",
    name: "Automatically Sort",
    options: { hideTagByDefault: false },
    slots: {
      SortDirection: {
        code: "d",
        name: "Sort Order",
        allowInNoTextGraphExport: true,
        enumValues: { ASCENDING: "ASC", DESCENDING: "DESC" },
        defaultEnumValue: "ASC",
      },
    },
  },
  Todo: {
    code: "t",
    name: "Todo",
    options: { hasPowerupZib: true },
    slots: {
      DueDate: {
        code: "dd",
        name: "Due Date",
        hidden: false,
        allowInNoTextGraphExport: true,
        tagAsSlot: true,
        fieldType: FieldType.TEXT,
        fieldLocation: FieldLocation.ONLY_DOCUMENT,
      },
      DueTime: {
        code: "dt",
        name: "Due Time",
        allowInNoTextGraphExport: true,
        fieldType: FieldType.TEXT,
        fieldLocation: FieldLocation.ONLY_DOCUMENT,
      },
      DueDuration: {
        code: "ddm",
        name: "Due Duration",
        allowInNoTextGraphExport: true,
        fieldType: FieldType.TEXT,
        fieldLocation: FieldLocation.ONLY_DOCUMENT,
      },
      DueTimeZone: {
        code: "dtz",
        name: "Due Time Zone",
        allowInNoTextGraphExport: true,
        fieldType: FieldType.TEXT,
        fieldLocation: FieldLocation.ONLY_DOCUMENT,
      },
      StartDate: {
        code: "sd",
        name: "Start Date",
        hidden: false,
        allowInNoTextGraphExport: true,
        tagAsSlot: true,
        fieldType: FieldType.TEXT,
        fieldLocation: FieldLocation.ONLY_DOCUMENT,
      },
      StartTime: {
        code: "st",
        name: "Start Time",
        allowInNoTextGraphExport: true,
        fieldType: FieldType.TEXT,
        fieldLocation: FieldLocation.ONLY_DOCUMENT,
      },
      StartDuration: {
        code: "sdm",
        name: "Start Duration",
        allowInNoTextGraphExport: true,
        fieldType: FieldType.TEXT,
        fieldLocation: FieldLocation.ONLY_DOCUMENT,
      },
      StartTimeZone: {
        code: "stz",
        name: "Start Time Zone",
        allowInNoTextGraphExport: true,
        fieldType: FieldType.TEXT,
        fieldLocation: FieldLocation.ONLY_DOCUMENT,
      },
      Priority: {
        code: "p",
        name: "Priority",
        hidden: false,
        allowInNoTextGraphExport: true,
        tagAsSlot: true,
        fieldType: FieldType.SINGLE_SELECT,
        fieldLocation: FieldLocation.ONLY_DOCUMENT,
        enumValues: { P1: "1", P2: "2", P3: "3", P4: "4" },
      },
      Recurrence: {
        code: "r",
        name: "Repeats",
        allowInNoTextGraphExport: true,
        fieldType: FieldType.SINGLE_SELECT,
        fieldLocation: FieldLocation.ONLY_DOCUMENT,
        enumValues: {
          NONE: "None",
          DAILY: "Daily",
          WEEKLY: "Weekly",
          MONTHLY: "Monthly",
          WEEKDAY: "Weekday",
          CUSTOM: "Custom",
        },
        defaultEnumValue: "None",
      },
      RecurrenceRule: {
        code: "rr",
        name: "Repeat Rule",
        allowInNoTextGraphExport: true,
        fieldType: FieldType.TEXT,
        fieldLocation: FieldLocation.ONLY_DOCUMENT,
      },
      Status: {
        code: "s",
        name: "Status",
        allowInNoTextGraphExport: true,
        tagAsSlot: true,
        canQueryInSearchPortals: true,
        fieldType: FieldType.SINGLE_SELECT,
        fieldLocation: FieldLocation.ONLY_DOCUMENT,
        enumValues: { FINISHED: "Finished", UNFINISHED: "Unfinished" },
        defaultEnumValue: "Unfinished",
      },
    },
  },
  Document: {
    code: "o",
    name: "Document",
    options: { dontShowAutomaticSearchPortals: true },
    slots: {
      IsFolder: { code: "f", name: "Is Folder", allowInNoTextGraphExport: true },
      Status: {
        code: "s",
        name: "Status",
        allowInNoTextGraphExport: true,
        canQueryInSearchPortals: true,
        enumValues: { DRAFT: "Draft", FINISHED: "Finished", PINNED: "Pinned" },
        defaultEnumValue: "Draft",
        enumValueTinygraphIntegerIds: { DRAFT: 1, FINISHED: 2, PINNED: 3 },
      },
      DeprecatedSource: { code: "o", name: "Source", allowInNoTextGraphExport: true },
      FolderClassId: { code: "fcid", name: "Folder Class Id", allowInNoTextGraphExport: true },
      FolderClassName: { code: "fcn", name: "Folder Class Name", allowInNoTextGraphExport: true },
      CoverImage: { code: "c", name: "Cover Image", allowInNoTextGraphExport: true },
      BulletIcon: { code: "b", name: "Bullet Icon", allowInNoTextGraphExport: true },
      HideBullets: { code: "h", name: "Hide Bullets", allowInNoTextGraphExport: true },
      FullWidth: { code: "w", name: "Full Width", allowInNoTextGraphExport: true },
      EnableLearnWithAITutorUI: { code: "at", name: "Enable Learn With AI Tutor UI", allowInNoTextGraphExport: true },
    },
  },
  DocumentSidebar: { code: "s", name: "Document Sidebar", options: { allowImportFromArticle: false } },
  AutoTemplate: {
    code: "m",
    name: "Automatically Activate Template (Deprecated)",
    options: { hideTagByDefault: false },
  },
  TagTemplate: { code: "tt", name: "Tag Template", options: { hideTagByDefault: false, applyRecursively: true } },
  Collections: {
    code: "ct",
    name: "Collections",
    options: { hasPowerupZib: true, hideTagByDefault: false },
    slots: {
      Template: { code: "t", name: "Template", hideSlotOnPowerupPage: true },
    },
  },
  CustomCSS: { code: "c", name: "Custom CSS", options: { hasPowerupZib: true, hideTagByDefault: false } },
  UsedAsTag: {
    code: "g",
    name: "Tags",
    options: { hasPowerupZib: true, dontShowAutomaticSearchPortals: true },
    slots: {
      Pinned: {
        code: "p",
        name: "Pinned on Tags Page",
        allowInNoTextGraphExport: true,
        dontShowInHiddenChildrenLists: true,
        tagAsSlot: true,
        fieldType: FieldType.CHECKBOX,
        fieldLocation: FieldLocation.ONLY_IN_TABLE,
      },
      AutoActivate: { code: "a", name: "Auto Activate Template", allowInNoTextGraphExport: true },
      IsSimpleTableTag: { code: "gt", name: "Is Simple Table Tag", allowInNoTextGraphExport: true },
      CollapseConfigure: { code: "c", name: "Collapse Tag Configure Options", allowInNoTextGraphExport: true },
      PrimaryColumnName: { code: "n", name: "Primary Column Name", allowInNoTextGraphExport: true },
      ExtraSlotsOnFrontOfCard: { code: "f", name: "Extra Slots on Front of Card", allowInNoTextGraphExport: true },
      ExtraSlotsOnBackOfCard: { code: "b", name: "Extra Slots on Back of Card", allowInNoTextGraphExport: true },
    },
  },
  AppliedTemplates: {
    code: "at",
    name: "Applied Templates",
    options: { dontShowAutomaticSearchPortals: true },
    slots: {
      Templates: {
        code: "t",
        name: "Templates",
        onlyProgrammaticModifying: true,
        allowInNoTextGraphExport: true,
        dontShowInHiddenChildrenLists: true,
        hideSlotOnPowerupPage: true,
      },
    },
  },
  QuickAdd: { code: "q", name: "Quick Add", options: { hasPowerupZib: true, hideTagByDefault: false } },
  Emoji: { code: "j", name: "Emoji" },
  Code: {
    code: "cd",
    name: "Code",
    options: { dontShowAutomaticSearchPortals: true },
    slots: {
      Language: { code: "l", name: "Language", allowInNoTextGraphExport: true },
      DontWrap: { code: "w", name: "Wrap", allowInNoTextGraphExport: true },
      DontBoundHeight: { code: "b", name: "BoundHeight", allowInNoTextGraphExport: true },
    },
  },
  UploadedFile: {
    code: "f",
    name: "File",
    options: { allowImportFromArticle: false, onlyProgrammaticTagging: true, dontAllowMergingInstances: true },
    slots: {
      SlideLibrary: {
        code: "sld",
        name: "Slide Library",
        onlyProgrammaticModifying: true,
        allowInNoTextGraphExport: true,
      },
      DisableKeyPoints: { code: "dkp", name: "DisableKeyPoints", onlyProgrammaticModifying: true },
      HasAIComputedTitle: { code: "ait", name: "HasAIComputedTitle", onlyProgrammaticModifying: true },
      URL: { code: "u", name: "URL", onlyProgrammaticModifying: true },
      Name: { code: "n", name: "Name", onlyProgrammaticModifying: true },
      Authors: { code: "a", name: "Authors" },
      Keywords: { code: "k", name: "Keywords" },
      Title: { code: "i", name: "Title" },
      ViewerData: { code: "v", name: "ViewerData", onlyProgrammaticModifying: true },
      ReadPercent: { code: "r", name: "ReadPercent", onlyProgrammaticModifying: true },
      ReadRanges: { code: "rr", name: "ReadRanges", onlyProgrammaticModifying: true },
      LastReadDate: { code: "d", name: "LastReadDate", onlyProgrammaticModifying: true },
      OCRRequestStatus: { code: "ocrs", name: "OCRRequestStatus", onlyProgrammaticModifying: true },
      DidOCR: { code: "do", name: "DidOCR", onlyProgrammaticModifying: true },
      HasNoTextLayer: { code: "tl", name: "HasNoTextLayer", onlyProgrammaticModifying: true },
      URLBeforeOCR: { code: "ou", name: "URLBeforeOCR", onlyProgrammaticModifying: true },
      Theme: { code: "h", name: "Theme", onlyProgrammaticModifying: true },
      OfflinePath: { code: "op", name: "OfflinePath", onlyProgrammaticModifying: true },
      ViewInHTMLMode: { code: "vhm", name: "ViewInHTMLMode", onlyProgrammaticModifying: true },
      ExpandedMargin: { code: "em", name: "ExpandedMargin", onlyProgrammaticModifying: true },
      LinkedAudioRecordingId: { code: "lar", name: "LinkedAudioRecordingId", onlyProgrammaticModifying: true },
    },
  },
  PDFHighlight: {
    code: "n",
    name: "PDF Highlight",
    options: {
      allowImportFromArticle: false,
      onlyProgrammaticTagging: true,
      dontShowAutomaticSearchPortals: true,
      dontDisplayBullet: true,
    },
    slots: {
      Data: {
        code: "d",
        name: "Data",
        onlyProgrammaticModifying: true,
        allowInNoTextGraphExport: true,
        hideSlotOnPowerupPage: true,
      },
      PdfId: {
        code: "p",
        name: "PDF",
        onlyProgrammaticModifying: true,
        allowInNoTextGraphExport: true,
        hideSlotOnPowerupPage: true,
      },
    },
  },
  HTMLHighlight: {
    code: "hh",
    name: "HTML Highlight",
    options: { allowImportFromArticle: false, onlyProgrammaticTagging: true, dontShowAutomaticSearchPortals: true },
    slots: {
      Data: { code: "d", name: "Data", onlyProgrammaticModifying: true, hideSlotOnPowerupPage: true },
      HTMLId: { code: "h", name: "HTML", onlyProgrammaticModifying: true, hideSlotOnPowerupPage: true },
    },
  },
  AudioHighlight: {
    code: "ah",
    name: "Audio Highlight",
    options: { allowImportFromArticle: false, onlyProgrammaticTagging: true, dontShowAutomaticSearchPortals: true },
    slots: {
      Data: { code: "d", name: "Data", onlyProgrammaticModifying: true, hideSlotOnPowerupPage: true },
      AudioId: { code: "a", name: "Audio", onlyProgrammaticModifying: true, hideSlotOnPowerupPage: true },
    },
  },
  ExtraCardDetail: { code: "x", name: "Extra Card Detail", options: { hideTagByDefault: false } },
  BulletWithAnAlias: {
    code: "l",
    name: "Bullet With An Alias",
    options: { dontShowAutomaticSearchPortals: true, dontChangeTagsOnMerge: true },
    slots: {
      Aliases: {
        code: "a",
        name: "Aliases",
        hidden: false,
        tagAsSlot: true,
        fieldType: FieldType.TEXT,
        fieldLocation: FieldLocation.LABEL,
      },
    },
  },
  DisableCards: {
    code: "u",
    name: "Disable Descendant Cards",
    options: { hideTagByDefault: false, applyRecursively: true },
  },
  List: {
    code: "i",
    name: "List Item",
    options: { dontShowAutomaticSearchPortals: true, onlyMoveTypeParentWhenMergeWithSibling: true },
  },
  MultiLineCard: {
    code: "w",
    name: "Card Item",
    options: { dontShowAutomaticSearchPortals: true, dontChangeTagsOnMerge: true },
  },
  QueueEditStatus: {
    code: "qe",
    name: "Queue Edit Status",
    options: { onlyProgrammaticTagging: true, dontShowAutomaticSearchPortals: true, dontAllowMergingInstances: true },
    slots: {
      Dismissed: { code: "d", name: "Dismissed", allowInNoTextGraphExport: true },
    },
  },
  Slot: {
    code: "y",
    name: "Template Slot",
    options: { dontShowAutomaticSearchPortals: true },
    slots: {
      SelectTag: { code: "t", name: "Select Tag", allowInNoTextGraphExport: true },
      ExtraSlotsOnFrontOfCard: { code: "f", name: "Extra Slots on Front of Card", allowInNoTextGraphExport: true },
      ExtraSlotsOnBackOfCard: { code: "b", name: "Extra Slots on Back of Card", allowInNoTextGraphExport: true },
    },
  },
  Link: {
    code: "b",
    name: "Link",
    options: {
      hasPowerupZib: true,
      onlyProgrammaticTagging: true,
      dontAllowMergingInstances: true,
      singletonKeySlotCode: "u",
    },
    slots: {
      URL: {
        code: "u",
        name: "URL",
        onlyProgrammaticModifying: true,
        dontShowInHiddenChildrenLists: true,
        hideSlotOnPowerupPage: true,
      },
      ShouldOpenInTextReader: {
        code: "s",
        name: "ShouldOpenInTextReader",
        onlyProgrammaticModifying: true,
        dontShowInHiddenChildrenLists: true,
        hideSlotOnPowerupPage: true,
      },
      Title: {
        code: "t",
        name: "Title",
        onlyProgrammaticModifying: true,
        dontShowInHiddenChildrenLists: true,
        hideSlotOnPowerupPage: true,
      },
      ReadPercent: { code: "r", name: "ReadPercent", onlyProgrammaticModifying: true },
      ReadRanges: { code: "rr", name: "ReadRanges", onlyProgrammaticModifying: true },
      LastReadDate: { code: "d", name: "LastReadDate", onlyProgrammaticModifying: true },
      FileURL: {
        code: "f",
        name: "FileURL",
        onlyProgrammaticModifying: true,
        dontShowInHiddenChildrenLists: true,
        hideSlotOnPowerupPage: true,
      },
      HasAIComputedTitle: { code: "ait", name: "HasAIComputedTitle", onlyProgrammaticModifying: true },
      Theme: { code: "h", name: "Theme", onlyProgrammaticModifying: true },
      FontFamily: { code: "ff", name: "FontFamily", onlyProgrammaticModifying: true },
      FontSize: { code: "fs", name: "FontSize", onlyProgrammaticModifying: true },
      LineHeight: { code: "lh", name: "LineHeight", onlyProgrammaticModifying: true },
    },
  },
  Website: {
    code: "z",
    name: "Website",
    options: { hasPowerupZib: true, hideTagByDefault: false, onlyProgrammaticTagging: true, singletonKeySlotCode: "u" },
    slots: {
      Hostname: {
        code: "u",
        name: "hostname",
        onlyProgrammaticModifying: true,
        dontShowInHiddenChildrenLists: true,
        hideSlotOnPowerupPage: true,
      },
    },
  },
  Sources: {
    code: "os",
    name: "Source List",
    options: { dontShowAutomaticSearchPortals: true },
    slots: {
      Sources: {
        code: "os",
        name: "Sources",
        onlyProgrammaticModifying: true,
        allowInNoTextGraphExport: true,
        dontShowInHiddenChildrenLists: true,
        hideSlotOnPowerupPage: true,
      },
    },
  },
  SuperPrivate: {
    code: "k",
    name: "Super Private",
    options: {
      hideTagByDefault: false,
      allowImportFromArticle: false,
      dontShowAutomaticSearchPortals: true,
      applyRecursively: true,
    },
  },
  TableOfContent: {
    code: "toc",
    name: "Table of Contents",
    options: { onlyProgrammaticTagging: true, dontShowAutomaticSearchPortals: true },
  },
  EmbedWebsite: {
    code: "ew",
    name: "Embed Website",
    options: { onlyProgrammaticTagging: true, dontShowAutomaticSearchPortals: true },
    slots: {
      URL: { code: "u", name: "URL", onlyProgrammaticModifying: true, hideSlotOnPowerupPage: true },
      WIDTH: {
        code: "w",
        name: "WIDTH",
        onlyProgrammaticModifying: true,
        allowInNoTextGraphExport: true,
        hideSlotOnPowerupPage: true,
      },
      HEIGHT: {
        code: "h",
        name: "HEIGHT",
        onlyProgrammaticModifying: true,
        allowInNoTextGraphExport: true,
        hideSlotOnPowerupPage: true,
      },
    },
  },
  WebHighlight: {
    code: "p",
    name: "Web Highlight",
    options: { allowImportFromArticle: false, onlyProgrammaticTagging: true, dontShowAutomaticSearchPortals: true },
    slots: {
      Data: { code: "d", name: "Data", onlyProgrammaticModifying: true, hideSlotOnPowerupPage: true },
      Url: { code: "w", name: "Webpage URL", onlyProgrammaticModifying: true, hideSlotOnPowerupPage: true },
    },
  },
  Quote: { code: "qt", name: "Quote", options: { dontShowAutomaticSearchPortals: true } },
  MultipleChoice: {
    code: "mc",
    name: "Multiple-Choice Card",
    options: { dontShowAutomaticSearchPortals: true, onlyMoveTypeParentWhenMergeWithSibling: true },
  },
  Divider: {
    code: "dv",
    name: "Divider",
    options: { onlyProgrammaticTagging: true, dontShowAutomaticSearchPortals: true, dontAllowMergingInstances: true },
  },
  Callout: {
    code: "clo",
    name: "Callout",
    options: { dontShowAutomaticSearchPortals: true, onlyMoveTypeParentWhenMergeWithSibling: true },
    slots: {
      BulletIcon: { code: "b", name: "Bullet Icon", allowInNoTextGraphExport: true },
    },
  },
  TypeInAnswer: { code: "ty", name: "Type in Answer", options: { hideTagByDefault: false, applyRecursively: true } },
  Deck: {
    code: "de",
    name: "Deck",
    options: { onlyProgrammaticTagging: true },
    slots: {
      Topics: {
        code: "t",
        name: "DEPRECATED_TOPICS",
        allowInNoTextGraphExport: true,
        tagAsSlot: true,
        fieldType: FieldType.MULTI_SELECT,
        fieldLocation: FieldLocation.ONLY_DOCUMENT,
        selectSourceType: SelectSourceType.AnyZib,
      },
      Status: {
        code: "s",
        name: "Status",
        allowInNoTextGraphExport: true,
        tagAsSlot: true,
        dontPublishToSharedArticle: true,
        fieldType: FieldType.SINGLE_SELECT,
        fieldLocation: FieldLocation.ONLY_IN_TABLE,
        enumValues: { UPCOMING_EXAM: "Exam", ACTIVE: "Active", MAINTAINING: "Maintaining", PAUSED: "Paused" },
        defaultEnumValue: "Active",
        enumValueTinygraphIntegerIds: { ACTIVE: 1, MAINTAINING: 2, PAUSED: 3, UPCOMING_EXAM: 4 },
      },
      ExamSchedulerDate: { code: "e", name: "ExamDate", ...ofExam },
      RetrievabilityPeriodStartDate: { code: "r", name: "RetrievabilityPeriodStartDate", ...ofExam },
      ExamConfig: { code: "ec", name: "ExamConfig", ...ofExam },
      ExamSchedulerCollection: { code: "emcd", name: "ExamSchedulerIsCollectionOfDocuments", ...ofExam },
    },
  },
  Class: {
    code: "class",
    name: "Class",
    options: { onlyProgrammaticTagging: true },
    slots: {
      ExtractedTodos: { code: "et", name: "Extracted Todos" },
      TutorNotes: { code: "tn", name: "Tutor Notes" },
      SessionHistory: { code: "sh", name: "Session History" },
      ClassInformation: { code: "ci", name: "Class Information" },
      LearningDays: { code: "ld", name: "Learning Days" },
      CourseCover: { code: "cv", name: "Course Cover" },
      QuizExamStyles: { code: "qes", name: "Quiz Exam Styles" },
    },
  },
  Lecture: {
    code: "lecture",
    name: "Lecture",
    options: { onlyProgrammaticTagging: true, dontShowAutomaticSearchPortals: true },
    slots: {
      Materials: { code: "m", name: "Lecture materials" },
      Date: {
        code: "d",
        name: "Date",
        allowInNoTextGraphExport: true,
        tagAsSlot: true,
        fieldLocation: FieldLocation.RIGHT,
      },
      HasLearned: {
        code: "hl",
        name: "Has Learned",
        allowInNoTextGraphExport: true,
        tagAsSlot: true,
        fieldLocation: FieldLocation.RIGHT,
      },
      NoPDFs: {
        code: "np",
        name: "No PDFs",
        allowInNoTextGraphExport: true,
        tagAsSlot: true,
        fieldLocation: FieldLocation.RIGHT,
      },
      DoneSteps: {
        code: "ds",
        name: "Done Steps",
        allowInNoTextGraphExport: true,
        tagAsSlot: true,
        fieldLocation: FieldLocation.RIGHT,
      },
    },
  },
  SearchPortal: {
    code: "sp",
    name: "Search Portal",
    options: { dontShowAutomaticSearchPortals: true },
    slots: {
      Query: { code: "q", name: "Query", allowInNoTextGraphExport: true },
      Filter: { code: "f", name: "Filter", allowInNoTextGraphExport: true },
      AutomaticBacklinkSearchPortalFor: { code: "b", name: "Auto For", allowInNoTextGraphExport: true },
      DontIncludeNestedDescendants: { code: "s", name: "Show Nested Descendants", allowInNoTextGraphExport: true },
      HiddenColumns: { code: "h", name: "Hidden Columns" },
    },
  },
  RestoredFromTrash: {
    code: "rt",
    name: "Restored from Trash",
    options: { hasPowerupZib: true },
    slots: {
      Date: {
        code: "d",
        name: "Date",
        onlyProgrammaticModifying: true,
        allowInNoTextGraphExport: true,
        dontShowInHiddenChildrenLists: true,
      },
    },
  },
  PDFPageNumber: {
    code: "pn",
    name: "PDF Page Number",
    options: { allowImportFromArticle: false, onlyProgrammaticTagging: true, dontShowAutomaticSearchPortals: true },
  },
  Template: { code: "te", name: "Template (Deprecated)", options: { hideTagByDefault: false, applyRecursively: true } },
  Columns: {
    code: "cl",
    name: "Columns",
    options: {
      hideTagByDefault: false,
      allowImportFromArticle: false,
      onlyProgrammaticTagging: true,
      dontShowAutomaticSearchPortals: true,
      dontAllowMergingInstances: true,
    },
  },
  SingleColumn: {
    code: "sc",
    name: "Single Column",
    options: {
      hideTagByDefault: false,
      allowImportFromArticle: false,
      onlyProgrammaticTagging: true,
      dontShowAutomaticSearchPortals: true,
      dontAllowMergingInstances: true,
    },
    slots: {
      Width: { code: "w", name: "Width", allowInNoTextGraphExport: true },
    },
  },
  HideQueueAncestors: { code: "ha", name: "Hide Queue Ancestors", options: { dontShowAutomaticSearchPortals: true } },
  SavedStudyDeck: {
    code: "ssd",
    name: "Saved Study Deck",
    options: { allowImportFromArticle: false, onlyProgrammaticTagging: true, dontAllowMergingInstances: true },
    slots: {
      StudyDeckId: {
        code: "i",
        name: "StudyDeckId",
        onlyProgrammaticModifying: true,
        dontShowInHiddenChildrenLists: true,
        hideSlotOnPowerupPage: true,
      },
      StudyDeckTitle: {
        code: "t",
        name: "StudyDeckTitle",
        onlyProgrammaticModifying: true,
        dontShowInHiddenChildrenLists: true,
        hideSlotOnPowerupPage: true,
      },
    },
  },
  SavedSharedArticleStudy: {
    code: "ssa",
    name: "Saved Shared Article Study",
    options: { allowImportFromArticle: false, onlyProgrammaticTagging: true, dontAllowMergingInstances: true },
    slots: {
      ArticleId: {
        code: "i",
        name: "ArticleId",
        onlyProgrammaticModifying: true,
        dontShowInHiddenChildrenLists: true,
        hideSlotOnPowerupPage: true,
      },
      ArticleTitle: {
        code: "t",
        name: "ArticleTitle",
        onlyProgrammaticModifying: true,
        dontShowInHiddenChildrenLists: true,
        hideSlotOnPowerupPage: true,
      },
      /** It has had the lines of the article. What is left of them is the user's. */
      HasHadLines: {
        code: "l",
        name: "HasHadLines",
        onlyProgrammaticModifying: true,
        dontShowInHiddenChildrenLists: true,
        hideSlotOnPowerupPage: true,
      },
    },
  },
  SavedSharedLearningOutline: {
    code: "sslo",
    name: "Saved Shared Learning Outline",
    options: { allowImportFromArticle: false, onlyProgrammaticTagging: true, dontAllowMergingInstances: true },
    slots: {
      OutlineId: {
        code: "i",
        name: "OutlineId",
        onlyProgrammaticModifying: true,
        dontShowInHiddenChildrenLists: true,
        hideSlotOnPowerupPage: true,
      },
      OutlineTitle: {
        code: "t",
        name: "OutlineTitle",
        onlyProgrammaticModifying: true,
        dontShowInHiddenChildrenLists: true,
        hideSlotOnPowerupPage: true,
      },
    },
  },
  SavedDocuments: {
    code: "sd",
    name: "Saved Documents",
    options: { hasPowerupZib: true, hideTagByDefault: false, allowImportFromArticle: false },
  },
  Image: {
    code: "im",
    name: "Image",
    options: { dontShowAutomaticSearchPortals: true, dontChangeTagsOnMerge: true },
    slots: {
      Image: { code: "i", name: "Image", tagAsSlot: true, fieldType: FieldType.TEXT },
    },
  },
  TextToSpeech: { code: "tts", name: "Text to Speech", options: { hideTagByDefault: false, applyRecursively: true } },
  Video: {
    code: "vi",
    name: "Video",
    options: { allowImportFromArticle: false, onlyProgrammaticTagging: true, dontAllowMergingInstances: true },
    slots: {
      URL: { code: "u", name: "URL", onlyProgrammaticModifying: true },
      TranscriptURL: { code: "tu", name: "TranscriptURL", onlyProgrammaticModifying: true },
      Name: { code: "n", name: "Name", onlyProgrammaticModifying: true },
      Title: { code: "t", name: "Title", onlyProgrammaticModifying: true },
    },
  },
  VideoHighlight: {
    code: "vh",
    name: "Video Highlight",
    options: { allowImportFromArticle: false, onlyProgrammaticTagging: true, dontShowAutomaticSearchPortals: true },
    slots: {
      Data: { code: "d", name: "Data", onlyProgrammaticModifying: true, hideSlotOnPowerupPage: true },
      ZibVideoId: { code: "p", name: "ZibVideoId", onlyProgrammaticModifying: true, hideSlotOnPowerupPage: true },
    },
  },
  CardCluster: {
    code: "cc",
    name: "Card Cluster",
    options: { hideTagByDefault: false, dontShowAutomaticSearchPortals: true, applyRecursively: true },
    slots: {
      TestRowsInRandomOrder: { code: "t", name: "Test Rows In Random Order", allowInNoTextGraphExport: true },
    },
  },
  KnowledgeCard: {
    code: "kc",
    name: "Knowledge Card",
    options: { onlyProgrammaticTagging: true },
    slots: {
      FlashcardCount: { code: "c", name: "Flashcard count", allowInNoTextGraphExport: true },
      Image: { code: "i", name: "Image", tagAsSlot: true, fieldType: FieldType.TEXT },
    },
  },
  InProgress: {
    code: "ip",
    name: "In Progress",
    options: { hideTagByDefault: false, allowImportFromArticle: false },
    slots: {
      LastWatchedTime: { code: "l", name: "Last Watched Time", allowInNoTextGraphExport: true },
      TotalDuration: { code: "d", name: "Total Duration", allowInNoTextGraphExport: true },
      DesiredCardsState: { code: "s", name: "Desired Cards State" },
      VideoPlayerSettings: { code: "v", name: "Video Player Settings" },
    },
  },
  Exam: {
    code: "exam",
    name: "Exam",
    options: { onlyProgrammaticTagging: true },
    slots: {
      ExplicitMaterialSelection: { code: "ems", name: "Explicit Material Selection" },
      LectureRange: { code: "elr", name: "Lecture Range" },
    },
  },
  AITutorCommands: {
    code: "asp",
    name: "AI Tutor Commands",
    options: { hasPowerupZib: true, hideTagByDefault: false, allowImportFromArticle: false },
  },
  PDFHighlightSection: {
    code: "phs",
    name: "PDF Highlight Section",
    options: {
      allowImportFromArticle: false,
      onlyProgrammaticTagging: true,
      dontShowAutomaticSearchPortals: true,
      dontDisplayBullet: true,
    },
  },
  AudioRecording: {
    code: "au",
    name: "Audio Recording",
    options: { allowImportFromArticle: false, onlyProgrammaticTagging: true, dontAllowMergingInstances: true },
    slots: {
      AudioFileDurations: { code: "afd", name: "AudioFileDurations", onlyProgrammaticModifying: true },
      AnnotationTimestamps: { code: "ant", name: "AnnotationTimestamps", onlyProgrammaticModifying: true },
      AudioFileNames: { code: "a", name: "AudioFileNames", onlyProgrammaticModifying: true },
      AudioFileStartTimes: { code: "ast", name: "AudioFileStartTimes", onlyProgrammaticModifying: true },
      Theme: { code: "h", name: "Theme", onlyProgrammaticModifying: true },
      HasAIComputedTitle: { code: "ait", name: "HasAIComputedTitle", onlyProgrammaticModifying: true },
      HasTranscript: { code: "ht", name: "HasTranscript", onlyProgrammaticModifying: true },
      TranscriptionLanguageCode: { code: "tlc", name: "TranscriptionLanguageCode", onlyProgrammaticModifying: true },
      FontFamily: { code: "ff", name: "TranscriptFontFamily", onlyProgrammaticModifying: true },
      FontSize: { code: "fs", name: "TranscriptFontSize", onlyProgrammaticModifying: true },
      LineHeight: { code: "lh", name: "TranscriptLineHeight", onlyProgrammaticModifying: true },
      PDFPageAlignment: { code: "pdfpa", name: "PDFPageAlignment", onlyProgrammaticModifying: true },
    },
  },
  HandwrittenDocument: {
    code: "dp",
    name: "Handwritten Document",
    options: { onlyProgrammaticTagging: true, dontAllowMergingInstances: true },
    slots: {
      Pages: { code: "np", name: "Pages" },
      InfiniteCanvas: { code: "ic", name: "Infinite Canvas" },
      LastZoomWorkspacePoint: { code: "z", name: "Last Zoom Workspace Point" },
      Theme: { code: "t", name: "Theme" },
      EnableLearnThisUI: { code: "lt", name: "Enable Learn This UI" },
    },
  },
  DrawingItems: { code: "dr", name: "Drawing Items", options: { onlyProgrammaticTagging: true } },
  Calendar: {
    code: "ci",
    name: "Calendar",
    options: { hasPowerupZib: true, dontShowInHiddenChildrenLists: true },
    slots: {
      OccurrenceReminders: { code: "orm", name: "Lecture reminders", allowInNoTextGraphExport: true },
      LearningSession: { code: "ls", name: "Learning session", allowInNoTextGraphExport: true },
      StartDate: {
        code: "sd",
        name: "Scheduled Date",
        hidden: false,
        allowInNoTextGraphExport: true,
        tagAsSlot: true,
        fieldType: FieldType.TEXT,
        fieldLocation: FieldLocation.ONLY_DOCUMENT,
      },
      StartTime: {
        code: "st",
        name: "Time",
        hidden: false,
        allowInNoTextGraphExport: true,
        tagAsSlot: true,
        fieldType: FieldType.TEXT,
        fieldLocation: FieldLocation.ONLY_DOCUMENT,
      },
      EndTime: {
        code: "et",
        name: "End Time",
        hidden: false,
        allowInNoTextGraphExport: true,
        tagAsSlot: true,
        fieldType: FieldType.TEXT,
        fieldLocation: FieldLocation.ONLY_DOCUMENT,
      },
      EndDate: {
        code: "ed",
        name: "Repeat Until",
        hidden: false,
        allowInNoTextGraphExport: true,
        tagAsSlot: true,
        fieldType: FieldType.TEXT,
        fieldLocation: FieldLocation.ONLY_DOCUMENT,
      },
      ReminderOffsetMinutes: {
        code: "ro",
        name: "Reminder",
        hidden: false,
        allowInNoTextGraphExport: true,
        tagAsSlot: true,
        fieldType: FieldType.TEXT,
        fieldLocation: FieldLocation.ONLY_DOCUMENT,
      },
      Recurrence: {
        code: "r",
        name: "Repeats",
        hidden: false,
        allowInNoTextGraphExport: true,
        tagAsSlot: true,
        fieldType: FieldType.SINGLE_SELECT,
        fieldLocation: FieldLocation.ONLY_DOCUMENT,
        enumValues: {
          NONE: "None",
          DAILY: "Daily",
          WEEKLY: "Weekly",
          MONTHLY: "Monthly",
          WEEKDAY: "Weekday",
          CUSTOM: "Custom",
        },
        defaultEnumValue: "None",
      },
      RecurrenceRule: { code: "rr", name: "Repeat Rule", allowInNoTextGraphExport: true },
      CompletedDates: { code: "cd", name: "Completed Dates", allowInNoTextGraphExport: true },
      ExcludedDates: { code: "xd", name: "Excluded Dates", allowInNoTextGraphExport: true },
    },
  },
  LearnPDFContent: { code: "lpc", name: "Learn PDF Content", options: { onlyProgrammaticTagging: true } },
  InteractiveLearnSectionLesson: {
    code: "ilsl",
    name: "Interactive Learn Lesson",
    options: { allowImportFromArticle: false, onlyProgrammaticTagging: true },
  },
  QuizExplanation: { code: "qx", name: "Quiz Explanation", options: { hideTagByDefault: false } },
  Quiz: {
    code: "qz",
    name: "Quiz",
    options: { hideTagByDefault: false, onlyProgrammaticTagging: true, canShowInstancesInBacklinks: false },
    slots: {
      LastPracticeScore: { code: "lps", name: "Last Practice Score", allowInNoTextGraphExport: true },
    },
  },
  AIPracticeExam: {
    code: "aipx",
    name: "AI Practice Exam",
    options: { onlyProgrammaticTagging: true },
    slots: {
      LatestPracticeExamId: { code: "eid", name: "Latest Practice Exam ID", allowInNoTextGraphExport: true },
    },
  },
  ExamplePracticeExam: {
    code: "uepx",
    name: "Example Practice Exam",
    options: { allowImportFromArticle: false, onlyProgrammaticTagging: true },
    slots: {
      StyleProfile: { code: "esp", name: "Example Exam Style" },
    },
  },
  AIGeneratedNotesSection: {
    code: "aigns",
    name: "AI Generated Notes Section",
    options: { dontShowAutomaticSearchPortals: true },
  },
  AIGeneratedSource: { code: "aigsrc", name: "AI Generated Source", options: { onlyProgrammaticTagging: true } },
  MCAT: { code: "mcat", name: "MCAT", options: { hasPowerupZib: true, allowImportFromArticle: false } },
  MCATGroup1: { code: "mcat1", name: "MCAT Group 1" },
  MCATGroup2: { code: "mcat2", name: "MCAT Group 2" },
  MCATGroup3: { code: "mcat3", name: "MCAT Group 3" },
} as const satisfies Record<string, BuiltInPowerup>;

/**
 * Carries the exact keys and codes, because the table is declared with `as const satisfies` and
 * not with a type annotation. An annotation as `Record<string, BuiltInPowerup>` would widen each
 * key and code to string, and the types derived from here could no longer reject an unknown name.
 */
type Powerups = typeof powerups;
type SlotsOf<P> = P extends { slots: infer S extends Record<string, { code: string }> }
  ? { readonly [Slot in keyof S]: S[Slot]["code"] }
  : Record<never, never>;

/**
 * The table as a list, in the order in which it is written, shared by the lookups that follow. The
 * cast gives up the literal types on purpose of access: the entries form a union in which some
 * members have no `options` or `slots`, and the common shape lets each be destructured the same
 * way. The exported lookups by name restore the exact types with casts of their own, so a change
 * to how an object is built must be carried over to its type by hand.
 */
const entries = Object.entries(powerups) as [string, BuiltInPowerup][];

/** Codes by name. `ImportedDocument` only marks what a Markdown import made; it has neither options nor slots. */
export const BuiltInPowerupCode = {
  ...(Object.fromEntries(entries.map(([name, { code }]) => [name, code])) as {
    readonly [Name in keyof Powerups]: Powerups[Name]["code"];
  }),
  ImportedDocument: "imd",
} as const;
/**
 * The union of all codes, from "h" to "imd". It shares its name with the constant, which
 * TypeScript permits because types and values are kept apart, so one import brings both. A value
 * of this type need not be in the maps below: "imd" is part of the union but has no entry in the
 * table, so looking it up there gives undefined.
 */
export type BuiltInPowerupCode = (typeof BuiltInPowerupCode)[keyof typeof BuiltInPowerupCode];

/** Slots that are stored but have no definition. */
const furtherSlotCodes = {
  UploadedFile: { Type: "t", TitleGenerationState: "tgs" },
  HandwrittenDocument: { State: "s" },
} as const;
type FurtherSlots<Name> = Name extends keyof typeof furtherSlotCodes ? (typeof furtherSlotCodes)[Name] : unknown;

/** Slot codes by the name of the powerup and of the slot, for example `PowerupSlotCodes.Todo.Status`. */
export const PowerupSlotCodes = Object.fromEntries(
  entries.map(([name, { slots = {} }]) => [
    name,
    {
      ...Object.fromEntries(Object.entries(slots).map(([slotName, slot]) => [slotName, slot.code])),
      ...(furtherSlotCodes as Record<string, Record<string, string>>)[name],
    },
  ]),
) as unknown as { readonly [Name in keyof Powerups]: SlotsOf<Powerups[Name]> & FurtherSlots<Name> };

/**
 * Keyed by the stored code, not by the key of the table: `get("r")` gives "Heading",
 * `get("Header")` gives undefined. A caller with a code from a Zib has to handle a miss, since
 * "imd" is not in here. `ReadonlyMap` prevents changes at compile time; at runtime it is an
 * ordinary Map that all importers share.
 */
export const builtInPowerupNames: ReadonlyMap<string, string> = new Map(
  entries.map(([, { code, name }]) => [code, name]),
);

export const builtInPowerupOptions: ReadonlyMap<string, PowerupOptions> = new Map(
  entries.map(([, { code, options }]) => [
    code,
    { allowImportFromArticle: true, hasPowerupZib: false, hideTagByDefault: true, ...options },
  ]),
);

/** By powerup code, "." and slot code. */
export const builtInPowerupSlots: ReadonlyMap<string, PowerupSlotDefinition> = new Map(
  entries.flatMap(([, { code, slots = {} }]) =>
    Object.values(slots).map((slot): [string, PowerupSlotDefinition] => [
      `${code}.${slot.code}`,
      { hidden: true, ...slot },
    ]),
  ),
);
