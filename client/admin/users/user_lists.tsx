/*
 * Offers staff downloads of user lists, a rebuild of the user table, and a look-up of a zib's
 * owner. The MCAT and survey files arrive from the backend as finished text and are saved as they
 * are. A plan's list is instead loaded as records and turned into CSV in the browser when the
 * export button is pressed.
 */
import { type ReactElement, useState } from "react";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { downloadText } from "#client/ui/download_text.ts";
import { runWithLoadingSpinnerPopup } from "#client/ui/popups/loading_popup.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { AdminSection, AdminSectionButton, Loaded } from "../cells/admin_sections.tsx";
import { paidPlans } from "../paid_plans.ts";
import { adminPost, listOf, useAdminLoad } from "../requests.ts";
import { planUsersCsv } from "./email_list.ts";

/** Lists of users, to be saved as files. */
export function UserLists(): ReactElement {
  const downloadMcatUsers = async () => {
    // The file and the success message wait for the whole list; if the request fails, neither is
    // reached.
    const csv = await runWithLoadingSpinnerPopup("Fetching the list", () => adminPost<string>("/admin/mcat_users"));
    downloadText(csv, "mcat_users.csv");
    toast.success("CSV created successfully", { id: "admin-page-mcat-users-download-csv-created" });
  };
  const downloadSurvey = async () =>
    downloadText(await adminPost<string>("/admin/cancellation_survey_results"), "cancellation_survey_results.csv");
  return (
    <>
      <AdminSection title="MCAT Users">
        <AdminSectionButton text="Download MCAT Users CSV" action={downloadMcatUsers} />
      </AdminSection>
      {paidPlans.map(({ code, name }) => (
        <PlanUsers key={code} plan={code} name={name} />
      ))}
      <AdminSection title="Cancellation survey">
        <AdminSectionButton text="Download Cancellation Survey Results" action={downloadSurvey} />
      </AdminSection>
    </>
  );
}

function PlanUsers({ name, plan }: { plan: string; name: string }): ReactElement {
  // Each plan has a loader of its own, so loading one list leaves the others alone. The export
  // works on the users already loaded. The plan's code, not its name, goes into the request and
  // the file name.
  const loading = useAdminLoad(async () =>
    listOf<{ userName: string; email: string }>(await adminPost("/admin/pro_users", { plan })),
  );
  return (
    <AdminSection title={`Users with ${name}`}>
      <Loaded from={loading} button="Load the list">
        {(users) => (
          <AdminSectionButton text="Export CSV" action={() => downloadText(planUsersCsv(users), `${plan}_users.csv`)} />
        )}
      </Loaded>
    </AdminSection>
  );
}

/** Every account with what is known of it. The backend takes its time, and puts the table where staff fetch it. */
export function UserTable(): ReactElement {
  const generate = async () => {
    // Said before the request, since that may take long and its answer is not shown.
    toast.info("Generating - wait, then manually download from URL");
    await adminPost("/admin/generate_user_download");
  };
  return (
    <AdminSection>
      <AdminSectionButton text="Make the table anew" action={generate} />
    </AdminSection>
  );
}

export function ZibOwner(): ReactElement {
  const [zibId, setZibId] = useState("");
  const [owner, setOwner] = useState("");
  const lookUp = async () => {
    const answer = await adminPost<{ owner: string }>("/admin/get_zib_owner_by_id", { zibId });
    // Set only once an answer is there, so the paragraph keeps the previous owner until then.
    setOwner(answer.owner);
    toast.info(answer.owner);
  };
  return (
    <AdminSection>
      <TextField label="Bullet ID:" className="w-80" value={zibId} onChange={setZibId} />
      <AdminSectionButton text="Get Owner for Bullet ID" action={lookUp} />
      <p>Owner: {owner}</p>
    </AdminSection>
  );
}
