import { ClusterInfo } from '#core/cluster-info'

/** Whether the cluster hides the value of a setting that is marked as secure: from core 13.0.2 on. */
export const keepsSecrets = async (): Promise<boolean> => Number(await ClusterInfo.getVersionNumber()) >= 130002
