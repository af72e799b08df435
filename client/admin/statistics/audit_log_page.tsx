/*
 * Shows the log of staff actions as a searchable table. Nothing is requested until the button is
 * pressed; the answer is then parsed leniently and handed to the table as rows.
 */
import dayjs from "dayjs";
import type { ReactElement } from "react";
import { z } from "zod";
import { getDateFormat } from "#client/settings/date_format.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { tolerantList } from "../answer_forms.ts";
import { AdminSection, Loaded } from "../cells/admin_sections.tsx";
import { DataTable } from "../cells/data_table.tsx";
import { adminPost, useAdminLoad } from "../requests.ts";

/**
 * Anything that is no text becomes an empty one, so one odd field doesn't cost the whole entry.
 */
const text = z.string().catch("");
/**
 * The time may come as a number or as a text; dayjs reads both.
 */
const auditLog = tolerantList(
  z.object({
    createdAt: z.union([z.number(), z.string()]),
    adminUsername: text,
    modifiedUsername: text,
    action: text,
    details: z.unknown().optional(),
  }),
);

/** What staff have done to the accounts of users. */
export function AdminAuditLogPage(): ReactElement {
  const entries = useAdminLoad(async () => auditLog.parse(await adminPost("/admin/admin_audit_logs")));
  // Read reactively, so the times are drawn anew when the user changes the date format.
  const dateFormat = useReactive(getDateFormat, [], "AdminAuditLogPage");
  return (
    <AdminSection>
      <Loaded from={entries} button="Load Admin Audit Logs">
        {(rows) => (
          <DataTable
            rows={rows}
            keyOf={(_, index) => index}
            searchLabel="Search the log"
            columns={[
              {
                key: "createdAt",
                label: "Time",
                // toISOString throws on an invalid date, hence the check before it. ISO texts in
                // UTC also sort in the order of time, which the displayed format needn't do.
                value: ({ createdAt }) => (dayjs(createdAt).isValid() ? dayjs(createdAt).toISOString() : undefined),
                show: ({ createdAt }) => dayjs(createdAt).format(`${dateFormat} HH:mm`),
              },
              { key: "adminUsername", label: "Admin", value: ({ adminUsername }) => adminUsername },
              { key: "modifiedUsername", label: "Modified User", value: ({ modifiedUsername }) => modifiedUsername },
              { key: "action", label: "Action", value: ({ action }) => action },
              {
                key: "details",
                label: "Details",
                // Gives undefined for an entry without details.
                value: ({ details }) => JSON.stringify(details),
                show: ({ details }) => (
                  <code className="block max-w-96 whitespace-pre-wrap break-words text-xs">
                    {JSON.stringify(details)}
                  </code>
                ),
              },
            ]}
          />
        )}
      </Loaded>
    </AdminSection>
  );
}
