import type { ReactElement } from "react";
import { questions } from "#client/model/card_settings/needs.ts";
import { mergeDialogs, removalDialogs } from "#client/model/needs.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { provide } from "#libs/shared/service.ts";
import { titleOf } from "./documents.ts";

/** What the model asks the user before it removes or merges notes. */
export function provideNoteQuestions(): void {
  provide(questions, { confirm: confirmUser });
  provide(removalDialogs, { confirmLargeRemoval, chooseAbandoned });
  provide(mergeDialogs, { chooseValue });
}

function confirmLargeRemoval(zibs: readonly ZibObject[], count: number): Promise<boolean> {
  const question =
    zibs.length > 1
      ? translate("Delete {{count, number}} lines?", { count: zibs.length + count })
      : translate("Delete “{{title}}” and {{count, number}} lines below it?", { title: titleOf(zibs[0]!), count });
  return confirmUser(question, { acceptButtonLabel: translate("Delete"), buttonKind: "danger" });
}

async function chooseAbandoned(_owner: string, zibIds: ReadonlySet<string>): Promise<ReadonlySet<string>> {
  const question = translate("Also delete {{count, number}} notes that were shown only there?", { count: zibIds.size });
  const hint = translate("Otherwise they stay, and are found by searching.");
  const isAccepted = await confirmUser(question, {
    hint,
    acceptButtonLabel: translate("Delete them too"),
    cancelButtonLabel: translate("Keep them"),
  });
  return isAccepted ? zibIds : new Set();
}

function chooseValue(zibs: readonly ZibObject[]): Promise<ZibObject | undefined> {
  return new Promise((resolve) => {
    const choose = (zib: ZibObject) => {
      resolve(zib);
      void closePopup();
    };
    setPopupContent(<Values zibs={zibs} onChoose={choose} />, {
      title: translate("Which text stays?"),
      size: "sm",
      onClose: () => resolve(undefined),
    });
  });
}

function Values({ zibs, onChoose }: { zibs: readonly ZibObject[]; onChoose(zib: ZibObject): void }): ReactElement {
  return (
    <div className="flex flex-col gap-1.5">
      {zibs.map((zib) => (
        <button
          key={zib._id}
          type="button"
          className="rounded-sm border px-3 py-2 text-left text-ui hover:zq-clr-background-secondary"
          onClick={() => onChoose(zib)}
        >
          {RichTextStore.toString(zib.value, { knowledgeBaseId: zib.owner }) || translate("No text")}
        </button>
      ))}
    </div>
  );
}
