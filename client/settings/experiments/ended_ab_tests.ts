import { ExperimentStorageKind } from "./experiment_definitions.ts";
import { ExperimentKeys } from "./experiment_keys.ts";

/** Only for whoever reads old results. */
export const ENDED_AB_N_TESTS = {
  homePageAug2023: {
    type: ExperimentStorageKind.Local,
    arms: [ExperimentKeys.OldHomePageAug2023, ExperimentKeys.StudentHomePageAug2023],
  },
};
