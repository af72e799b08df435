/*
 * Lets a student gather PDFs, see how many of their cards are due, and practise those cards or
 * open one PDF to learn. The picker hands back notes, pdfsIn turns them into PDFs, and withPicked
 * merges them into one state that holds the whole list and the current selection. Sources are
 * looked up from the list, card counts are worked out from the sources, and the greeting and the
 * practice button follow from the counts of the selection. The tutor at the bottom keeps its own
 * conversation and shares no state with the list above it.
 */
import { type ReactElement, type ReactNode, useEffect, useState } from "react";
import { openFilteredQueue } from "#client/model/decks/practice_entries.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { isAiTutorEnabled } from "#client/settings/ai_features.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { FileIcon, PlusIcon } from "#client/ui/icons/icons.ts";
import { GraduationCapMascot } from "#client/ui/mascot/graduation_cap_mascot.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { learningPlace } from "../../../needs.ts";
import { TutorConversation } from "../conversation/tutor_conversation.ts";
import { TutorConversationView } from "../conversation/tutor_conversation_view.tsx";
import { openPracticeMaterialPicker } from "./material_picker.tsx";
import { getAiTutorHomeCardCounts, NO_PDFS, type PdfCardCounts, pdfsIn, withPicked } from "./picked_pdfs.ts";

/** Somebody who studies several PDFs at once practises their cards together. */
const ALLOWS_SEVERAL = true;

/** Where a student begins with the tutor: what is there to be studied, and somebody to ask. */
export function AiTutorPage(): ReactElement {
  // Two lists in one value: ids holds whatever was picked since the page opened, selectedIds the
  // latest choice. Starting with a and b and then choosing just c gives ids c, a, b and
  // selectedIds c.
  const [picked, setPicked] = useState(NO_PDFS);
  const sources = useReactive(
    () => getZibCollection(currentKnowledgeBaseId()).findManyAsyncReactive([...picked.ids]),
    [picked.ids],
    "AiTutorPage",
  );
  // Nothing is known until the first counts arrive, so the empty list stands in: rows appear
  // without numbers, and the practice button stays away.
  const counts = useAsync(() => getAiTutorHomeCardCounts(sources), [sources]) ?? [];
  // The selection is ticked again when the picker opens, so confirming with one more PDF keeps the
  // earlier ones selected. Unticking one takes it out of the selection, though it stays in the
  // list.
  const pickAiTutorHomePdfs = () =>
    openPracticeMaterialPicker({
      title: ALLOWS_SEVERAL ? translate("Pick PDFs") : translate("Pick a PDF"),
      single: !ALLOWS_SEVERAL,
      initialPicked: picked.selectedIds,
      async onPick(material) {
        // Folders and documents are exchanged for their PDFs here. This takes time, so the state
        // is then changed from its value at that moment, not from the one this render saw. If no
        // PDF comes out, the earlier pick stays as it was.
        const pdfs = await pdfsIn(material);
        if (pdfs.length === 0) toast.info(translate("Pick a PDF. The AI Tutor works on PDFs for now."));
        else
          setPicked((before) =>
            withPicked(
              before,
              pdfs.map(({ _id }) => _id),
              ALLOWS_SEVERAL,
            ),
          );
      },
    });
  // Counts exist for every listed PDF that was found, but what is offered for practice comes from
  // the selected ones alone.
  const selected = counts.filter(({ source }) => picked.selectedIds.includes(source._id));
  const due = selected.flatMap((each) => each.due);
  // While nothing is picked, picking is the primary action. After that it steps back to an
  // outline, and practising becomes primary as soon as a card is due.
  return (
    <div className="flex h-full flex-col overflow-y-auto px-6">
      <div className="mx-auto flex w-full max-w-[640px] flex-1 flex-col gap-8 pt-[12vh] pb-10">
        <AiTutorHomeGreeting
          question={translate("What do you want to study?")}
          line={
            due.length > 0
              ? translate("{{count, number}} of its cards are due. We could begin with them.", { count: due.length })
              : translate("Choose your PDFs, and we go through them together.")
          }
          onZibbyClick={pickAiTutorHomePdfs}
        />
        {picked.ids.length > 0 && (
          <ul className="-mx-2">
            {picked.ids.map((id) => {
              // The rows follow picked.ids, which keeps the newest pick on top whatever order the
              // lookup answers in. An id whose source has not been found yet gets no row.
              const source = sources.find(({ _id }) => _id === id);
              // Counts carry the very source object they were made from, so they are matched by
              // identity. Where none matches, the row shows its name and button without numbers.
              return (
                source && <PickedPdf key={id} source={source} counts={counts.find((each) => each.source === source)} />
              );
            })}
          </ul>
        )}
        <div className="flex gap-2">
          <Button
            kind={picked.ids.length === 0 ? "primary" : "outline"}
            startEnhancer={PlusIcon}
            onClick={pickAiTutorHomePdfs}
          >
            {ALLOWS_SEVERAL ? translate("Pick PDFs") : translate("Pick a PDF")}
          </Button>
          {due.length > 0 && (
            <Button kind="primary" onClick={() => openFilteredQueue(due)}>
              {translate("Practice {{count, number}}", { count: due.length })}
            </Button>
          )}
        </div>
      </div>
      <AiTutorHomeTutor />
    </div>
  );
}

/**
 * Cards still marked notYetLearned are left out of both counts, so a PDF that has just such cards
 * also reads "No cards yet". With 3 ids in due and 12 in all, it reads "3 of 12 cards due".
 */
function PickedPdf({ source, counts }: { source: ZibObject; counts?: PdfCardCounts }): ReactElement {
  return (
    <li className="group flex h-11 items-center gap-3 rounded-sm px-2 hover:zq-clr-background-secondary">
      <FileIcon size={16} className="shrink-0 zq-clr-content-secondary" />
      <span className="min-w-0 flex-1 truncate text-base">{titleOrUntitled(source)}</span>
      {counts && (
        <span className="text-ui zq-clr-content-secondary">
          {counts.all.length === 0
            ? translate("No cards yet")
            : translate("{{due, number}} of {{all, number}} cards due", {
                due: counts.due.length,
                all: counts.all.length,
              })}
        </span>
      )}
      <Button size="small" onClick={() => void learningPlace().open(source._id)}>
        {translate("Learn")}
      </Button>
    </li>
  );
}

/** Zibby, and what it says. */
function AiTutorHomeGreeting(props: { question: string; line?: string; onZibbyClick(): void }): ReactElement {
  const { question, line, onZibbyClick } = props;
  // The bubble's tail is a small square turned by 45 degrees and pushed over the left edge. It has
  // borders on two sides, the ones that face outwards after the turn, so no line runs through the
  // bubble.
  return (
    <header className="flex items-center gap-5">
      <button type="button" aria-label={translate("Zibby")} className="shrink-0 rounded-md" onClick={onZibbyClick}>
        <GraduationCapMascot size={72} decorative />
      </button>
      <div className="relative rounded-lg border px-5 py-3.5 shadow-10 zq-clr-background-elevated">
        <span
          aria-hidden
          className="absolute top-1/2 -left-[7px] size-3 -translate-y-1/2 rotate-45 border-s border-b zq-clr-background-elevated"
        />
        <h1 className="text-balance font-bold text-xl">{question}</h1>
        {line && <p className="mt-0.5 text-base zq-clr-content-secondary">{line}</p>}
      </div>
    </header>
  );
}

/** Without a server nobody answers. */
function AiTutorHomeTutor(): ReactNode {
  // Read reactively, so the dock comes and goes with the setting. When it goes, its unmounting
  // disposes of the conversation.
  const isOn = useReactive(() => backendBaseUrl !== "" && isAiTutorEnabled(), [], "AiTutorHomeTutor");
  return isOn && <AiTutorHomeDock />;
}

/**
 * Needs two things that exist only after the first render, the conversation and the element for
 * speech, and shows the view once both are there.
 */
function AiTutorHomeDock(): ReactElement {
  const [tutor, setTutor] = useState<TutorConversation>();
  // Kept in state and not in a ref, because the view can be given the element only by another
  // render after it is mounted.
  const [slot, setSlot] = useState<HTMLElement | null>(null);
  // Built in an effect so that each conversation has its matching dispose, also where React runs
  // effects twice in development.
  useEffect(() => {
    const begun = new TutorConversation({
      id: "ai-tutor-home",
      keepsDraft: true,
      // No note or card belongs to this page, so its messages carry no context.
      captureContext: async () => ({ primary_context: null, additional_contexts: [] }),
    });
    setTutor(begun);
    return () => begun.dispose();
  }, []);
  return (
    <div className="sticky bottom-0 mx-auto w-full max-w-[760px] shrink-0 pb-4 zq-clr-background-primary">
      <div ref={setSlot} />
      {tutor && slot && (
        <TutorConversationView
          tutor={tutor}
          speechSlot={slot}
          hideMascot
          placeholder={translate("What do you want to study? Or ask me how to use Kessaro.")}
        />
      )}
    </div>
  );
}
