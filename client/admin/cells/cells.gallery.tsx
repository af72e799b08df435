/*
 * Fills a gallery page with two samples of staff figures, drawn from fixed numbers and with no
 * request to a server. The first puts the same three counts through each kind of share cell, so
 * that a row shows how the kinds differ for one value. The second draws a bar chart, and a line
 * chart whose two series are built by one helper from a shared list of weeks. Nothing is computed
 * until the gallery calls a sample's `show`.
 */
import { Table } from "#client/ui/display/table.tsx";
import type { GalleryPage } from "#client/ui/gallery/gallery_page.ts";
import { LabelWithInfo } from "./admin_sections.tsx";
import { BarChart, LineChart } from "./charts.tsx";
import { LabeledPercentCell, PercentOfTotalCell, StagePercentCell, TonedPercentCell } from "./share_cells.tsx";

const weeks = ["1 June", "8 June", "15 June", "22 June", "29 June"];
/**
 * Pairs each value with the week at the same index. There are five weeks, so a sixth value would
 * get an undefined label in spite of the `!`.
 */
const overWeeks = (name: string, values: number[]) => ({
  name,
  points: values.map((value, i) => ({ label: weeks[i]!, value })),
});

export default {
  title: "Figures for staff",
  samples: [
    {
      name: "A count with its share",
      // Against 2400 and 1500, the count 1200 gives 50% and 80%, and 640 gives 26.7% and 42.7% in
      // the Stage column. For 0 both shares read 0%, so Stage drops its second line while Stays
      // keeps it. Each count is also its row's key, so the three must differ.
      show: () => (
        <div className="overflow-x-auto">
          <Table>
            <Table.Header>
              <Table.Row>
                <Table.HeaderCell>Of all</Table.HeaderCell>
                <Table.HeaderCell>
                  <LabelWithInfo label="Stage" tooltip="Of all who signed up, and of those in the stage before" />
                </Table.HeaderCell>
                <Table.HeaderCell>Stays</Table.HeaderCell>
                <Table.HeaderCell>Leaves</Table.HeaderCell>
                <Table.HeaderCell>With names</Table.HeaderCell>
              </Table.Row>
            </Table.Header>
            <Table.Body>
              {[1200, 640, 0].map((value) => (
                <Table.Row key={value}>
                  <PercentOfTotalCell value={value} total={2400} />
                  <StagePercentCell value={value} primaryTotal={2400} secondaryTotal={1500} />
                  <TonedPercentCell value={value} primaryTotal={2400} secondaryTotal={1500} tone="positive" />
                  <TonedPercentCell value={value} primaryTotal={2400} tone="negative" />
                  <LabeledPercentCell
                    value={value}
                    primaryTotal={2400}
                    primaryLabel="of sign-ups"
                    secondaryTotal={1500}
                    secondaryLabel="of active users"
                  />
                </Table.Row>
              ))}
            </Table.Body>
          </Table>
        </div>
      ),
    },
    {
      name: "Charts",
      show: () => (
        <div className="grid gap-8">
          <BarChart
            label="Cards by kind"
            points={[
              { label: "Basic", value: 812 },
              { label: "Cloze", value: 240 },
            ]}
          />
          <LineChart
            label="People by week"
            series={[overWeeks("New", [120, 180, 90, 240, 260]), overWeeks("Came back", [40, 60, 66, 80, 120])]}
          />
        </div>
      ),
    },
  ],
} satisfies GalleryPage;
