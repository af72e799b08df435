import { type ReactElement, useState } from "react";
import { Button } from "#client/ui/controls/button.tsx";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { JsonViewer } from "#client/ui/display/json_viewer.tsx";
import { relativeWords } from "#client/ui/display/time_words.ts";
import { BarChartIcon, ChevronDownIcon, ChevronRightIcon } from "#client/ui/icons/icons.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { DataTable } from "../cells/data_table.tsx";
import { formatCount } from "../cells/percents.ts";
import { figureOf, listOf } from "../requests.ts";
import { AdminStatTile } from "./detail_cards.tsx";
import { PracticeCalendar, StreakDayBadge } from "./practice_days.tsx";
import { useAdminUserDetail } from "./use_user_detail.ts";
import type { DetailSection, UserDetails } from "./user_record.ts";

const sections: readonly { value: DetailSection; label: string }[] = [
  { value: "practice", label: "Practice" },
  { value: "settings", label: "Settings" },
  { value: "logs", label: "Logs" },
];

/** What takes the backend longer to find out. Each part loads when somebody asks for it. */
export function UserDetailSections({ userId }: { userId: string }): ReactElement {
  const [section, setSection] = useState<DetailSection>("practice");
  const { data, isLoading, load } = useAdminUserDetail(userId, section);
  return (
    <>
      <SegmentedControl aria-label="Details" theme="pill" segments={sections} value={section} onSelect={setSection} />
      {data === undefined && !isLoading && <Button onClick={() => void load()}>Load</Button>}
      {isLoading && <CenteredSpinner />}
      {data !== undefined && section === "practice" && <Practice {...(data as UserDetails["practice"])} />}
      {data !== undefined && section === "settings" && <Settings settings={data as UserDetails["settings"]} />}
      {data !== undefined && section === "logs" && <Logs entries={listOf(data)} />}
    </>
  );
}

const DAYS_WITH_BADGE = 7;

function Practice({ figures, days }: UserDetails["practice"]): ReactElement {
  const shownDays = listOf<NonNullable<typeof days>[0]>(days);
  return (
    <>
      <Figures figures={figures} />
      <PracticeCalendar days={shownDays} />
      <DataTable
        rows={shownDays.slice(-DAYS_WITH_BADGE).toReversed()}
        keyOf={({ date }) => date}
        columns={[
          { key: "date", label: "Day", value: ({ date }) => date },
          { key: "count", label: "Cards practiced", value: ({ count }) => count },
          {
            key: "streak",
            label: "Streak",
            value: ({ metStreakGoal }) => String(metStreakGoal),
            show: (day) => <StreakDayBadge day={day} />,
          },
        ]}
      />
    </>
  );
}

/** Whatever the backend counts, under the names that it gives. */
export function Figures({ figures }: { figures?: Record<string, number> }): ReactElement {
  return (
    <div className="flex flex-wrap gap-2">
      {Object.entries(figures ?? {}).map(([label, value]) => (
        <AdminStatTile
          key={label}
          icon={BarChartIcon}
          label={label}
          value={figureOf(value) === undefined ? "—" : formatCount(value)}
        />
      ))}
    </div>
  );
}

function Settings({ settings }: { settings: UserDetails["settings"] }): ReactElement {
  return (
    <DataTable
      rows={Object.entries(settings ?? {})}
      keyOf={([key]) => key}
      searchLabel="Search settings"
      columns={[
        { key: "key", label: "Setting", value: ([key]) => key },
        {
          key: "value",
          label: "Value",
          value: ([, value]) => JSON.stringify(value),
          show: ([, value]) => <JsonViewer src={value} collapsed />,
        },
      ]}
    />
  );
}

function Logs({ entries }: { entries: readonly UserDetails["logs"][0][] }): ReactElement {
  return (
    <ul className="w-full">
      {entries.map((entry) => (
        <DeviceLogEntry key={`${entry.time} ${entry.deviceId}`} info={entry} />
      ))}
    </ul>
  );
}

/** A press unfolds the text, and copies it for whoever searches on elsewhere. */
function DeviceLogEntry({ info: { time, deviceId, s } }: { info: UserDetails["logs"][0] }): ReactElement {
  const [isOpen, setOpen] = useState(false);
  const Chevron = isOpen ? ChevronDownIcon : ChevronRightIcon;
  const press = async () => {
    setOpen(!isOpen);
    await navigator.clipboard.writeText(s);
    toast.info("Copied to clipboard");
  };
  return (
    <li className="border-b py-1.5">
      <button type="button" aria-expanded={isOpen} className="w-full text-start" onClick={() => void press()}>
        <span className="flex items-center gap-1">
          <Chevron size={14} />
          {relativeWords(time)} <span className="zq-clr-content-tertiary">{new Date(time).toLocaleString()}</span>
        </span>
        <span className="ms-5 text-sm zq-clr-content-tertiary">Device {deviceId}</span>
      </button>
      {isOpen && <pre className="ms-5 mt-1 whitespace-pre-wrap break-words font-mono text-xs">{s}</pre>}
    </li>
  );
}
