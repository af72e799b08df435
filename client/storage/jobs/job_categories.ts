/** Categories that several modules share. Others are free texts. */
export const JobCategory = {
  BACKGROUND_JOBS: "Background Jobs",
  CONSUMERS: "Consumers",
  DATABASE: "Database",
  GRAPH: "Graph",
  LOADING: "Loading Database",
  LOCK: "Lock",
  READING: "Reading",
  SEARCH_CACHE: "Search Cache",
  /** Its jobs never light the long-job indicator. */
  SYNC: "Synchronisation",
  WINDOW_SYNCING: "Window Syncing",
  WORKER: "Worker",
  WRITING: "Writing",
} as const;
