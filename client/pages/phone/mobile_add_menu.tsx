/*
 * Offers what can be created on a phone, in a popup over the plus button. One folder, the one in
 * use or another that was picked, is held in the menu and passed to most of what it starts. The
 * menu has three faces: the tiles, the folder search and the AI tools, and two flags in its state
 * decide which is drawn. What a tile begins is wrapped so that the menu closes as well, whereas
 * the ways to another face leave it open.
 */
import { type ReactElement, useState } from "react";
import { learningPlace } from "#client/learning/needs.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { isAiTutorEnabled } from "#client/settings/ai_features.ts";
import { useMobileInteractiveLearnOn } from "#client/settings/experiments/feature_switches.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  BottomMenuDocumentIcon,
  BottomMenuFolderIcon,
  BottomMenuLearnToolsIcon,
  BottomMenuRecordIcon,
  ChevronRightIcon,
  ExplainAiTutorIcon,
  FileIcon,
  FolderOneIcon,
  LayersIcon,
  LearnPdfReviewQuizIcon,
  PlusIcon,
  RecordLectureIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { PopupWithTrigger } from "#client/ui/popups/popup_with_trigger.tsx";
import { newDocumentKinds } from "#client/ui/registries/new_document_kinds.ts";
import { openDocument, startDocument } from "#client/window/documents/open_document.ts";
import { iconOf } from "#client/window/looks/note_look.ts";
import { tryOpenZibOverride } from "#client/window/routes/zib_overrides.ts";
import { folderInUse } from "./folder_in_use.ts";
import { FolderSearch } from "./folder_search.tsx";

/** What can be begun, and where. */
export function MobileAddMenu(): ReactElement {
  return (
    <PopupWithTrigger
      placement="top"
      // Over the whole bar, not only over the button in it.
      gap={19}
      aria-label={translate("Create")}
      renderContent={({ close }) => <AddMenu onDone={close} />}
    >
      <button
        type="button"
        aria-label={translate("Create")}
        className="grid size-11 place-items-center rounded-full bg-(--content-accent) zq-clr-content-on-accent"
      >
        <PlusIcon size={22} />
      </button>
    </PopupWithTrigger>
  );
}

function AddMenu({ onDone }: { onDone(): void }): ReactElement {
  // Follows the focused pane until somebody picks a folder, after which that choice holds for as
  // long as the menu is mounted.
  const usual = useReactive(folderInUse, [], "folderInUse");
  // The wrapper tells two cases apart: undefined means that nothing was picked yet, while an
  // object without a folder means that the top level was picked. With a plain folder in the state,
  // picking the top level would fall back to the folder in use.
  const [chosen, setChosen] = useState<{ folder?: ZibObject }>();
  const [isChoosing, setChoosing] = useState(false);
  const [isChoosingTool, setChoosingTool] = useState(false);
  const folder = chosen ? chosen.folder : usual;
  // Called without a folder for the top level. Either way the tiles return, now with the new
  // target.
  const choose = (next?: ZibObject) => {
    setChosen({ folder: next });
    setChoosing(false);
  };
  // The hooks all stand above this return, as React needs them in the same order whichever face is
  // drawn.
  if (isChoosing) {
    return (
      <div className="w-[min(344px,100vw-24px)] overflow-hidden px-4 pt-4">
        <FolderSearch onChoose={choose} />
      </div>
    );
  }
  // Makes a press handler out of an action. The action starts first and the menu closes right
  // after, without waiting for a promise, so a slow import or a dialog goes on after the menu is
  // gone.
  const begin = (run: () => unknown) => () => {
    void run();
    onDone();
  };
  if (isChoosingTool) return <AiTools folder={folder} onPress={begin} />;
  return (
    <div className="flex w-[min(344px,100vw-24px)] flex-col gap-2 p-2">
      <button
        type="button"
        className="flex h-10 items-center gap-2 rounded-sm px-2 text-ui active:zq-clr-background-tertiary"
        onClick={() => setChoosing(true)}
      >
        <span className="zq-clr-content-tertiary">{translate("Add in")}</span>
        <Target folder={folder} />
        <ChevronRightIcon size={16} className="ml-auto shrink-0 zq-clr-content-tertiary" />
      </button>
      <div className="grid grid-cols-4 gap-1">
        <Tile
          icon={BottomMenuFolderIcon}
          label={translate("Folder")}
          onPress={begin(() => {
            // Not awaited, so the folder does not wait for the count.
            void recordUsage("CreateFolderFromSidebar");
            return startDocument({ folder, isFolder: true });
          })}
        />
        <Tile
          icon={BottomMenuDocumentIcon}
          label={translate("Document")}
          onPress={begin(() => {
            void recordUsage("DocumentCreated", { triggeredBy: "sidebarButton" });
            return startDocument({ folder });
          })}
        />
        <LearningTile onPress={begin} onTools={() => setChoosingTool(true)} />
        {newDocumentKinds.all().map(({ create, getLabel, icon }) => (
          <Tile
            key={getLabel()}
            icon={icon === RecordLectureIcon ? BottomMenuRecordIcon : icon}
            label={getLabel()}
            onPress={begin(async () => {
              // Some kinds ask something first and may end with nothing. Then there is nothing to
              // move or open.
              const zib = await create(folder);
              if (!zib) return;
              // Moved before it is opened. Without a target there is no move, and the document
              // stays where create has put it.
              if (folder) await zib.setParentMove(folder);
              // An override that takes the document has already shown it, and only otherwise is it
              // opened in the usual way.
              if (!tryOpenZibOverride(zib)) openDocument(zib);
            })}
          />
        ))}
      </div>
    </div>
  );
}

/**
 * The shape of the wrapper from the menu, handed down so that tiles in other components close it
 * too.
 */
type Begin = (run: () => unknown) => () => void;

/** Where learning has a screen of its own on phones, its tools stand there, and a file leads to them. */
function LearningTile({ onPress, onTools }: { onPress: Begin; onTools(): void }): ReactElement | null {
  // Both switches are read before the first return, since hooks must not depend on a condition.
  // The learning screen goes first: with it on, the tile for a PDF shows whether or not the tutor
  // is enabled.
  const hasLearnScreen = useMobileInteractiveLearnOn();
  const hasTools = useReactive(isAiTutorEnabled, [], "isAiTutorEnabled");
  if (hasLearnScreen) {
    // Optional, as the place for learning need not offer a way to begin.
    const open = () => learningPlace().begin?.();
    return <Tile icon={FileIcon} label={translate("PDF")} onPress={onPress(open)} />;
  }
  // onTools is not wrapped, because the menu has to stay open to show the tools.
  return hasTools ? <Tile icon={BottomMenuLearnToolsIcon} label={translate("AI Tools")} onPress={onTools} /> : null;
}

function AiTools({ folder, onPress }: { folder?: ZibObject; onPress: Begin }): ReactElement {
  // Each tool is imported on its first press, which keeps the dialogs out of what the menu itself
  // loads. Cards and quiz get the target folder, the tutor does not.
  const makeCards = async () =>
    (await import("#client/learning/quizzes/from_text/text_cards_dialog.tsx")).openTextCardsDialog(folder);
  const makeQuiz = async () =>
    (await import("#client/learning/quizzes/from_text/text_exam_dialog.tsx")).openTextExamDialog(undefined, folder);
  const openTutor = async () => (await import("#client/ai_agent/open_chat.ts")).openAIChatFullScreen();
  return (
    <div className="grid w-[min(344px,100vw-24px)] grid-cols-3 gap-1 p-2">
      <Tile icon={LayersIcon} label={translate("Flashcards")} onPress={onPress(makeCards)} />
      <Tile icon={LearnPdfReviewQuizIcon} label={translate("Quiz")} onPress={onPress(makeQuiz)} />
      <Tile icon={ExplainAiTutorIcon} label={translate("AI Tutor")} onPress={onPress(openTutor)} />
    </div>
  );
}

function Target({ folder }: { folder?: ZibObject }): ReactElement {
  // Reactive, so a folder that is renamed shows its new title. Without a folder the title is
  // undefined, and the words for no folder stand in.
  const title = useReactive(() => folder && titleOrUntitled(folder), [folder], "titleOfTarget");
  const TargetIcon = folder ? iconOf(folder) : FolderOneIcon;
  return (
    <>
      <TargetIcon size={16} className="shrink-0" />
      <span className="truncate font-medium">{title ?? translate("No folder")}</span>
    </>
  );
}

/**
 * The icon gets a capital name because JSX takes a lower-case tag for an HTML element.
 */
function Tile({ icon: TileIcon, label, onPress }: { icon: Icon; label: string; onPress(): void }): ReactElement {
  return (
    <button
      type="button"
      onClick={onPress}
      className="flex min-w-0 flex-col items-center gap-1 rounded-sm py-2 text-center text-xs active:zq-clr-background-tertiary"
    >
      <span className="grid size-11 place-items-center rounded-md zq-clr-background-secondary">
        <TileIcon size={24} />
      </span>
      <span className="w-full text-balance leading-tight">{label}</span>
    </button>
  );
}
