/*
 * Edits the timing part of a draft, showing only the fields the chosen preset uses. It keeps no
 * state: values come from the draft, and each change is reported as a partial update. Everything
 * stays as text until buildAutomationSchedule turns it into a schedule on saving.
 */
import { MAX_INTERVAL } from '../../../contracts/schedule.ts';
import { weekdayCodes } from '../../kit/kit.ts';
import { Select } from '../pieces/pieces.ts';
import type { ScheduleDraft, SchedulePreset } from './automation-draft.ts';

const presetLabels: Record<SchedulePreset, string> = {
  once: '单次',
  hourly: '每小时',
  daily: '每天',
  weekly: '每周',
  monthly: '每月',
  custom: '自定义 RRULE',
};
/**
 * Presets absent here, once and custom, have no interval field; a custom rule states its interval
 * in its own text.
 */
const intervalUnits: Partial<Record<SchedulePreset, string>> = {
  hourly: '小时',
  daily: '天',
  weekly: '周',
  monthly: '月',
};
/**
 * Maps the codes that go into BYDAY to their labels, so the chosen key can be stored as it is.
 */
const weekdayLabels = Object.fromEntries(weekdayCodes.map(({ code, label }) => [code, label]));

export function ScheduleFields({
  draft,
  edit,
}: {
  draft: ScheduleDraft;
  /**
   * Receives only the changed field, so the caller has to merge it into the rest of the draft.
   */
  edit: (change: Partial<ScheduleDraft>) => void;
}) {
  const unit = intervalUnits[draft.preset];
  // Changing the preset sends nothing else, so this form doesn't clear hidden fields such as the
  // weekday or the rule. The interval stays text so that it can be emptied while typing; the
  // input's min and max don't prevent typing 0 or 1000, which are brought into range when the
  // schedule is built.
  return (
    <div className="automation-fields">
      <label className="field">
        计划类型
        <Select
          aria-label="计划类型"
          options={presetLabels}
          value={draft.preset}
          onChange={(preset) => edit({ preset })}
        />
      </label>
      <label className="field">
        {draft.preset === 'once' ? '运行时间' : '开始时间与执行时刻'}
        <input
          className="input"
          type="datetime-local"
          value={draft.startsAt}
          onChange={({ target }) => edit({ startsAt: target.value })}
        />
      </label>
      {unit && (
        <label className="field">
          间隔
          <span className="sign">
            <input
              className="input"
              type="number"
              min={1}
              max={MAX_INTERVAL}
              value={draft.interval}
              onChange={({ target }) => edit({ interval: target.value })}
            />
            {unit}
          </span>
        </label>
      )}
      {draft.preset === 'weekly' && (
        <label className="field">
          运行星期
          <Select
            aria-label="运行星期"
            options={weekdayLabels}
            value={draft.weekday}
            onChange={(weekday) => edit({ weekday })}
          />
        </label>
      )}
      {draft.preset === 'custom' && (
        <label className="field wide">
          RFC5545 RRULE
          <input
            className="input automation-rule"
            spellCheck={false}
            placeholder="FREQ=WEEKLY;BYDAY=MO,WE,FR;BYHOUR=9;BYMINUTE=0"
            value={draft.rrule}
            onChange={({ target }) => edit({ rrule: target.value })}
          />
        </label>
      )}
      <label className="field">
        IANA 时区
        <input
          className="input"
          spellCheck={false}
          value={draft.timezone}
          onChange={({ target }) => edit({ timezone: target.value })}
        />
      </label>
    </div>
  );
}
