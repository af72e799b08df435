import { type ReactElement, useState } from "react";
import { TextArea, TextField } from "#client/ui/controls/text_field.tsx";
import { Table } from "#client/ui/display/table.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { AdminSection, AdminSectionButton, Loaded } from "../cells/admin_sections.tsx";
import { DataTable } from "../cells/data_table.tsx";
import { formatCount } from "../cells/percents.ts";
import { adminPost, figureOf, listOf, useAdminLoadOnOpen } from "../requests.ts";
import { DeviceList } from "../users/devices.tsx";
import type { DeviceTracker } from "../users/user_record.ts";

/** What the program sends to phones and computers, and whether it gets there. */
export function Notifications(): ReactElement {
  return (
    <>
      <TestNotification />
      <SentNotifications />
      <UserDevices />
      <StreakJob />
    </>
  );
}

function TestNotification(): ReactElement {
  const [userId, setUserId] = useState("");
  const [title, setTitle] = useState("");
  const [body, setBody] = useState("");
  const send = async () => {
    await adminPost("/admin/send_test_notification", { userId: userId.trim(), title, body });
    toast.success("Sent");
  };
  return (
    <AdminSection title="Send a test notification to a user">
      <UserIdField value={userId} onChange={setUserId} />
      <TextField label="Title" className="w-80" value={title} onChange={setTitle} />
      <TextArea label="Text" className="w-80" value={body} onChange={setBody} />
      <AdminSectionButton text="Send" action={send} disabled={!userId.trim() || !title.trim()} />
    </AdminSection>
  );
}

interface SentNotification {
  sentAt: number;
  title: string;
  body: string;
}

function SentNotifications(): ReactElement {
  const [userId, setUserId] = useState("");
  const [sent, setSent] = useState<readonly SentNotification[]>();
  const lookUp = async () => {
    setSent(undefined);
    setSent(listOf(await adminPost("/admin/sent_notifications", { userId: userId.trim() })));
  };
  return (
    <AdminSection title="Lookup sent notifications by UserId">
      <UserIdField value={userId} onChange={setUserId} />
      <AdminSectionButton text="Look up notifications" action={lookUp} disabled={!userId.trim()} />
      {sent && (
        <DataTable
          rows={sent}
          keyOf={({ sentAt }, index) => `${sentAt} ${index}`}
          sortedBy={{ key: "sentAt", isAscending: false }}
          columns={[
            {
              key: "sentAt",
              label: "Sent",
              value: ({ sentAt }) => sentAt,
              show: ({ sentAt }) => new Date(sentAt).toLocaleString(),
            },
            { key: "title", label: "Title", value: ({ title }) => title },
            { key: "body", label: "Text", value: ({ body }) => body },
          ]}
        />
      )}
    </AdminSection>
  );
}

function UserDevices(): ReactElement {
  const [userId, setUserId] = useState("");
  const [tracker, setTracker] = useState<DeviceTracker>();
  const lookUp = async () => {
    setTracker(undefined);
    setTracker((await adminPost<DeviceTracker | null>("/admin/user_devices", { userId: userId.trim() })) ?? {});
  };
  return (
    <AdminSection title="Look up user devices">
      <UserIdField value={userId} onChange={setUserId} />
      <AdminSectionButton text="Look up devices" action={lookUp} disabled={!userId.trim()} />
      {tracker && <DeviceList info={tracker} />}
    </AdminSection>
  );
}

const UserIdField = (props: { value: string; onChange(value: string): void }): ReactElement => (
  <TextField label="User id" className="w-80" {...props} />
);

const streakFigures = [
  ["activeUsersInLastTwoWeeks", "Num users active in last 2 weeks"],
  ["numUsersEnabled", "Num users enabled"],
  ["enabledAndActiveInLastTwoWeeks", "Num users active in last 2 weeks and enabled"],
  ["numNotificationsSent", "Num notifications sent today"],
] as const;

/** The job that reminds people of their streak every day. */
function StreakJob(): ReactElement {
  const loading = useAdminLoadOnOpen(() => adminPost<Record<string, unknown>>("/admin/streak_notif_cron_info"));
  return (
    <AdminSection title="Streak notifications">
      <Loaded from={loading}>
        {(counts) => (
          <Table>
            <Table.Body>
              {streakFigures.map(([key, label]) => {
                const count = figureOf(counts?.[key]);
                return (
                  <Table.Row key={key}>
                    <Table.Cell>{label}</Table.Cell>
                    <Table.Cell className="text-right tabular-nums">
                      {count === undefined ? "—" : formatCount(count)}
                    </Table.Cell>
                  </Table.Row>
                );
              })}
            </Table.Body>
          </Table>
        )}
      </Loaded>
      <p className="zq-clr-content-tertiary">Check #push_notifications in slack for actual counts of sent</p>
    </AdminSection>
  );
}
