/*
 * Two questions put to the user in a popup, each exported as a function that returns a promise of
 * the answer. Both go through one helper, which gives the popup's content a callback and settles
 * the promise with what is chosen, or with undefined when the popup closes without a choice. The
 * components only draw the options and report the choice: acting on it is left to whoever awaits
 * the promise.
 */
import { type ReactElement, useState } from "react";
import { RichTextViewer } from "#client/editor/line/rich_text_viewer.tsx";
import { FullZibViewerWithStub } from "#client/editor/note_views/zib_text_view.tsx";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";

/** Which answer stays when cards are merged. */
function MergeContentChoice({
  zibs,
  onChoose,
}: {
  zibs: readonly ZibObject[];
  onChoose(zib: ZibObject): void;
}): ReactElement {
  return (
    <div className="flex flex-col gap-1.5">
      {zibs.map((zib) => (
        <button
          key={zib._id}
          type="button"
          data-test={`Merge content choice ${zib._id}`}
          className="rounded-sm border px-3 py-2 text-start text-ui hover:zq-clr-background-secondary"
          onClick={() => onChoose(zib)}
        >
          {RichTextStore.empty(zib.value) ? (
            translate("No text")
          ) : (
            <RichTextViewer richText={zib.value!} className="pointer-events-none" />
          )}
        </button>
      ))}
    </div>
  );
}

interface DeletePortalRecurseConfirmPopupProps {
  knowledgeBaseId: string;
  zibIds: ReadonlySet<string>;
  onChoose(zibIds: ReadonlySet<string>): void;
}

/** Nobody reads more. The rest stay. */
const MOST_LISTED = 200;

/** Which of the notes that only the deleted lines showed go with them. */
function DeletePortalRecurseConfirmPopup({
  knowledgeBaseId,
  zibIds,
  onChoose,
}: DeletePortalRecurseConfirmPopupProps): ReactElement {
  // Cut in the order of the set, and ticked as a whole at first. Of 250 ids the first 200 are
  // listed, and the other 50 can never be part of the answer.
  const listed = [...zibIds].slice(0, MOST_LISTED);
  // Taken from the list on the first render only. A note that is ticked again goes to the end,
  // which does no harm because the answer is turned into a set.
  const [chosen, setChosen] = useState<readonly string[]>(listed);
  return (
    <>
      <p className="text-ui zq-clr-content-secondary">{translate("Notes that you keep are found by searching.")}</p>
      <div className="my-3 flex max-h-[40vh] flex-col gap-2 overflow-y-auto">
        {listed.map((zibId) => (
          <Checkbox
            key={zibId}
            checked={chosen.includes(zibId)}
            onChange={(isChosen) => setChosen(isChosen ? [...chosen, zibId] : chosen.filter((id) => id !== zibId))}
            label={
              <FullZibViewerWithStub
                {...{ zibId, knowledgeBaseId }}
                dontBold
                renderSmallImages
                preventClickingZibReferences
              />
            }
          />
        ))}
      </div>
      <div className="flex justify-end gap-2">
        <Button data-autofocus onClick={() => onChoose(new Set())}>
          {translate("Keep them")}
        </Button>
        <Button kind="danger" disabled={chosen.length === 0} onClick={() => onChoose(new Set(chosen))}>
          {translate("Delete {{count, number}} too", { count: chosen.length })}
        </Button>
      </div>
    </>
  );
}

/**
 * There are three kinds of answer to tell apart: a set of the ids to delete, an empty set when all
 * are kept, and undefined when the question was closed without a choice.
 */
export function chooseAbandoned(
  knowledgeBaseId: string,
  zibIds: ReadonlySet<string>,
): Promise<ReadonlySet<string> | undefined> {
  const title =
    zibIds.size === 1
      ? translate("Also delete the note that was shown only there?")
      : translate("Also delete {{count, number}} notes that were shown only there?", { count: zibIds.size });
  return ask(title, (onChoose) => <DeletePortalRecurseConfirmPopup {...{ knowledgeBaseId, zibIds, onChoose }} />);
}

/**
 * Answers the chosen object itself, one of those passed in, and not its text.
 */
export function chooseValue(zibs: readonly ZibObject[]): Promise<ZibObject | undefined> {
  return ask(translate("Which text stays?"), (onChoose) => <MergeContentChoice zibs={zibs} onChoose={onChoose} />);
}

/** Nothing when the user closes the question. */
function ask<Choice>(
  title: string,
  content: (choose: (choice: Choice) => void) => ReactElement,
): Promise<Choice | undefined> {
  return new Promise((resolve) => {
    // The choice is resolved before the popup is closed. A promise settles once, so an onClose
    // that runs during the closing can no longer turn the choice into undefined.
    const choose = (choice: Choice) => {
      resolve(choice);
      void closePopup(true);
    };
    setPopupContent(content(choose), { title, size: "sm", onClose: () => resolve(undefined) });
  });
}
