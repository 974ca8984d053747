import type { TextKey } from '../text/keys.ts'

export type SettingsSection =
  'basic' | 'security' | 'billing' | 'recharge' | 'pricing' | 'local-models' | 'models'

/** In the order of the navigation. */
export const settingsSections: { id: SettingsSection; title: TextKey; subtitle: TextKey }[] = [
  { id: 'basic', title: 'basicSettings', subtitle: 'profileLanguageCache' },
  { id: 'security', title: 'securitySettings', subtitle: 'passwordVerification' },
  { id: 'billing', title: 'billsUsage', subtitle: 'balanceModelUsage' },
  { id: 'recharge', title: 'recharge', subtitle: 'rechargeSettingsSubtitle' },
  { id: 'pricing', title: 'pricing', subtitle: 'tokenBillingRates' },
  { id: 'local-models', title: 'localModels', subtitle: 'localModelsSubtitle' },
  { id: 'models', title: 'customModels', subtitle: 'openAICompatibleModels' },
]
