interface UpgradeStep {
  status: string
  /** In percent. */
  progress: number
  label: string
  sentence: string
}

/** The statuses that a node reports while it is being upgraded, in this order. */
export const UPGRADE_STEPS: readonly UpgradeStep[] = [
  {
    status: 'UPGRADE_REQUESTED',
    progress: 5,
    label: 'Request',
    sentence: 'Upgrade request received. Preparing to download...',
  },
  {
    status: 'DOWNLOADING_VERSION',
    progress: 15,
    label: 'Download',
    sentence: 'Downloading the upgrade package. Please wait...',
  },
  {
    status: 'EXTRACTING_ZIP',
    progress: 30,
    label: 'Extract',
    sentence: "Extracting the upgrade files. That won't take long...",
  },
  {
    status: 'MAKING_BACKUPS',
    progress: 45,
    label: 'Backup',
    sentence: 'Creating backups before upgrading. This ensures a safe rollback if needed...',
  },
  {
    status: 'INSTALLING_PACKAGES',
    progress: 60,
    label: 'Install',
    sentence: 'Installing the new version. This may take a few minutes...',
  },
  {
    status: 'CLEANING_CACHE',
    progress: 75,
    label: 'Clean',
    sentence: 'Clearing cache and finalizing installation...',
  },
  {
    status: 'RESTARTING',
    progress: 90,
    label: 'Restart',
    sentence: 'Restarting core services. Your system will be back online shortly...',
  },
]

const ANOTHER_STEP = "This may take a few minutes. Please don't close this window."

export const stepAt = (status: string): number => UPGRADE_STEPS.findIndex((step) => step.status === status)
export const sentenceOf = (status: string): string => UPGRADE_STEPS[stepAt(status)]?.sentence ?? ANOTHER_STEP

/** The progress at a status. One that isn't in the list moves the bar a little, never past what is sure to come. */
export const progressAt = (status: string, before: number): number =>
  UPGRADE_STEPS[stepAt(status)]?.progress ?? Math.min(before + 5, 85)
