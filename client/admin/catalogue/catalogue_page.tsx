/*
 * Shows the catalogue as one list for each kind of entry, with the raw dashboard below. A single
 * dashboard request feeds all lists, and a table of kinds supplies the titles, the place in the
 * answer and the requests, so one list component serves them all. Each list keeps its own chosen
 * id and opened record. After a deletion the dashboard is loaded again, which refreshes every
 * list. Failures are not caught here: they pass to the section buttons, which report them.
 */
import { type ReactElement, useState } from "react";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { JsonViewer } from "#client/ui/display/json_viewer.tsx";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { AdminSection, AdminSectionButton, Loaded } from "../cells/admin_sections.tsx";
import { DataTable } from "../cells/data_table.tsx";
import { listOf, useAdminLoadOnOpen } from "../requests.ts";
import {
  type CatalogueEntry,
  type CatalogueRecord,
  deleteCommunityAdminSourceContent,
  deleteCommunityAdminStudyDeck,
  getCommunityAdminDashboard,
  getCommunityAdminOutlinePipelineDebugger,
  getCommunityAdminSourceContent,
  getCommunityAdminStudyDeck,
} from "./catalogue_requests.ts";

interface CatalogueKind {
  /** Where the dashboard lists them. */
  listedAs: string;
  title: string;
  /**
   * Completes the question before a deletion, as in "Delete this study deck from the catalogue?".
   */
  one: string;
  open(id: string): Promise<CatalogueRecord>;
  remove(id: string): Promise<unknown>;
  /**
   * Only a kind that has this gets the button for it.
   */
  openPipeline?(id: string): Promise<CatalogueRecord>;
}

/**
 * A further entry here is enough for a further list. The place in the dashboard is also the React
 * key, so it must differ between kinds.
 */
const kinds: readonly CatalogueKind[] = [
  {
    listedAs: "studyDecks",
    title: "Study decks",
    one: "study deck",
    open: getCommunityAdminStudyDeck,
    remove: deleteCommunityAdminStudyDeck,
  },
  {
    listedAs: "sourceContents",
    title: "Source contents",
    one: "source content",
    open: getCommunityAdminSourceContent,
    remove: deleteCommunityAdminSourceContent,
    openPipeline: getCommunityAdminOutlinePipelineDebugger,
  },
];

/** Ready-made decks and the material behind them: to look into, and to take out of the catalogue. */
export function CataloguePage(): ReactElement {
  const dashboard = useAdminLoadOnOpen(getCommunityAdminDashboard);
  return (
    <Loaded from={dashboard}>
      {(record) => (
        <>
          {kinds.map((kind) => (
            <CatalogueList
              key={kind.listedAs}
              kind={kind}
              entries={listOf(record?.[kind.listedAs])}
              reload={dashboard.load}
            />
          ))}
          <AdminSection title="Dashboard">
            <JsonViewer src={record} collapsed={1} />
          </AdminSection>
        </>
      )}
    </Loaded>
  );
}

interface CatalogueListProps {
  kind: CatalogueKind;
  entries: readonly CatalogueEntry[];
  reload(): Promise<void>;
}

function CatalogueList({ kind, entries, reload }: CatalogueListProps): ReactElement {
  // Shared by the table and the field: opening a row writes its id here, so the buttons below then
  // act on that entry.
  const [id, setId] = useState("");
  // Carries the id it was read with, since the field may be edited while the record is still on
  // screen.
  const [shown, setShown] = useState<{ id: string; record: CatalogueRecord }>();
  const show = async (read: (id: string) => Promise<CatalogueRecord>, chosenId: string) => {
    setId(chosenId);
    // Cleared before the request, so that a failed one leaves no earlier record standing under the
    // newly chosen id.
    setShown(undefined);
    setShown({ id: chosenId, record: await read(chosenId) });
  };
  const remove = async (chosenId: string) => {
    const question = `Delete this ${kind.one} from the catalogue?`;
    // An id typed by hand may be missing from the list or have no title; the question then names
    // the id itself.
    const hint = entries.find(({ _id }) => _id === chosenId)?.title ?? chosenId;
    if (!(await confirmUser(question, { hint, buttonKind: "danger", acceptButtonLabel: "Delete" }))) return;
    // The order matters: a refused deletion throws here, so neither the message nor the reload
    // follows and the opened record stays.
    await kind.remove(chosenId);
    toast.success("Deleted");
    setShown(undefined);
    // Awaited, so the button stays busy until the dashboard request has settled.
    await reload();
  };
  return (
    <AdminSection title={kind.title}>
      <DataTable
        rows={entries}
        keyOf={({ _id }) => _id}
        searchLabel={`Search ${kind.title.toLowerCase()}`}
        columns={[
          { key: "title", label: "Title", value: ({ title }) => title ?? "" },
          { key: "_id", label: "Id", value: ({ _id }) => _id },
          {
            key: "open",
            label: "",
            // The cell holds nothing but a button, so there is no value to give.
            value: () => undefined,
            show: ({ _id }) => <AdminSectionButton size="small" text="Open" action={() => show(kind.open, _id)} />,
          },
        ]}
      />
      <div className="flex flex-wrap items-end gap-2">
        <TextField label="Id" className="w-80" value={id} onChange={setId} />
        <AdminSectionButton text="Open" action={() => show(kind.open, id.trim())} disabled={!id.trim()} />
        {kind.openPipeline && (
          <AdminSectionButton
            text="Open its outline pipeline"
            action={() => show(kind.openPipeline!, id.trim())}
            disabled={!id.trim()}
          />
        )}
        <AdminSectionButton kind="danger" text="Delete" action={() => remove(id.trim())} disabled={!id.trim()} />
      </div>
      {shown && <JsonViewer name={shown.id} src={shown.record} collapsed={1} />}
    </AdminSection>
  );
}
